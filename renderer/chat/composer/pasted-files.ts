/** A single path, address or file name. */
const NAMES_A_FILE = /^(?:[a-z][\w+.-]*:\/\/|[a-z]:\\|[/\\~]).*$|^.*\.\w{2,5}$/i

/**
 * The files that are to be pasted. With copied words, spreadsheets and word processors also give a picture of them, which
 * nobody wants in their place. With a copied picture or file there are only words that name it.
 */
export function pastedFiles(clipboard: DataTransfer): File[] {
  const files = [...clipboard.files]
  const isPicture = files.length === 1 && files[0]!.type.startsWith('image/')
  return isPicture && hasWords(clipboard) ? [] : files
}

function hasWords(clipboard: DataTransfer): boolean {
  const text = clipboard.getData('text/plain').trim()
  const html = clipboard.getData('text/html')
  if (text === '' || html === '') return text !== '' && !NAMES_A_FILE.test(text)
  return new DOMParser().parseFromString(html, 'text/html').body.textContent.trim() !== ''
}
