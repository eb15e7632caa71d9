// The page on which a person allows an application to use their account.
import { DEFAULT_ACCOUNT } from './accounts.ts'

/**
 * Writes each of the five characters as its numeric reference, so `<`, code 60, becomes `&#60;`.
 * That keeps a value inside its quoted attribute.
 */
const escapeHtml = (text: string) => text.replace(/[&<>"']/g, character => `&#${character.charCodeAt(0)};`)

const STYLE = `
  :root { color-scheme: light dark; font: 16px/1.5 system-ui, sans-serif }
  body { max-width: 24rem; margin: 15vh auto; padding: 0 1rem }
  h1 { font-size: 1.4rem }
  label, input { display: block; width: 100%; box-sizing: border-box }
  input { font: inherit; padding: .5rem; margin: .25rem 0 1.5rem }
  button { font: inherit; padding: .5rem 1.25rem; margin-right: .5rem }`

export function consentPage(query: URLSearchParams): string {
  // The request's own parameters travel through the form as hidden fields, so the POST carries
  // what the application asked for. `account` and `decision` are left out because the visible
  // field and the buttons supply them, and each would otherwise be sent twice.
  const hidden = [...query]
    .filter(([name]) => name !== 'account' && name !== 'decision')
    .map(([name, value]) => `<input type="hidden" name="${escapeHtml(name)}" value="${escapeHtml(value)}">`)
    .join('\n')
  // Cancel skips the form's validation, so a person can refuse with the required account field
  // empty.
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Sign in to Ruror Oviva</title>
<style>${STYLE}</style>
<h1>Sign in to Ruror Oviva</h1>
<p>An application on this computer would like to use your companions and their memory.
This service runs on your own computer, so any account name will do and no password is asked.</p>
<form method="post" action="/oauth/authorize">
${hidden}
<label for="account">Account</label>
<input id="account" name="account" value="${DEFAULT_ACCOUNT}" required autofocus>
<button name="decision" value="allow">Allow</button>
<button name="decision" value="cancel" formnovalidate>Cancel</button>
</form>
</html>`
}
