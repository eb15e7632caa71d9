import { expect, test } from 'vitest'
import { HiddenSecrets } from './hidden-secrets.ts'

const values = {
  MAIL_PASSWORD: 'sonnenschein',
  DB_PASSWORD: 'x7$Kq!2',
  PIN: '1234',
  DB_USER: 'postgres',
  NODE_ENV: 'production',
  PORT: '3000',
  LANG: 'en',
  REDIS_PASSWORD: 'redis',
  WIFI: 'sunshine',
  API_TOKEN: 'abc123',
}
const hide = (text: string, command = '') =>
  new HiddenSecrets(values, name => name === 'sonnenschein/a.txt', JSON.stringify({ command })).hide(text)

test.each([
  // Wherever a name stands beside its value.
  [
    'PORT=3000\nLANG=en\nMAIL_PASSWORD=sonnenschein\ndeclare -x DB_USER="postgres"',
    'PORT=[secret PORT]\nLANG=[secret LANG]\nMAIL_PASSWORD=[secret MAIL_PASSWORD]\ndeclare -x DB_USER="[secret DB_USER]"',
  ],
  ['{"PIN":"1234", \'PORT\': 3000}', '{"PIN":"[secret PIN]", \'PORT\': [secret PORT]}'],
  ['{"name":"DB_USER","value":"postgres"}', '{"name":"DB_USER","value":"[secret DB_USER]"}'],
  ['wifi: sunshine', 'wifi: [secret WIFI]'],
  ['| WIFI | sunshine |', '| WIFI | [secret WIFI] |'],
  // Under another name, or alone.
  ['The password is sunshine.', 'The password is [secret WIFI].'],
  ['smtp:\n  pass: sonnenschein # new', 'smtp:\n  pass: [secret MAIL_PASSWORD] # new'],
  ['imap://ana:sonnenschein@mail.example', 'imap://ana:[secret MAIL_PASSWORD]@mail.example'],
  ['login("ana", "sonnenschein")', 'login("ana", "[secret MAIL_PASSWORD]")'],
  ['sonnenschein\n', '[secret MAIL_PASSWORD]\n'],
  ['declare -x A="x7\\$Kq!2"; x7\\$Kq\\!2', 'declare -x A="[secret DB_PASSWORD]"; [secret DB_PASSWORD]'],
  ['It was x7$Kq!2, I think', 'It was [secret DB_PASSWORD], I think'],
  ['Authorization: Bearer abc123 (not abc1234)', 'Authorization: Bearer [secret API_TOKEN] (not abc1234)'],
  ['c29ubmVuc2NoZWlu', '[secret MAIL_PASSWORD]'],
])('a secret that is a plain word is hidden where it shows: %s', (text, hidden) => {
  expect(hide(text)).toBe(hidden)
})

test.each([
  'Viel sonnenschein, wenig Regen. The sunshine in production.',
  "if (process.env.NODE_ENV === 'production') listen(process.env.PORT || 3000)",
  '<html lang="en"> <a href="http://localhost:3000">',
  'user: postgres, mode: production, 1234 lines, sonnenscheinig',
  'image: "redis"',
  'sonnenschein/a.txt',
])('and left where an ordinary text has it: %s', text => {
  expect(hide(text)).toBe(text)
})

test('what a command says of a secret that it names is hidden everywhere, unless the model knew it', () => {
  expect(hide('Hello sunshine!', 'echo "Hello $WIFI!"')).toBe('Hello [secret WIFI]!')
  expect(hide('Hello sunshine!', 'cd a\nWIFI=sunshine ./hello')).toBe('Hello sunshine!')
  expect(hide('+ mysql -psunshine', 'set -x; mysql -p$WIFI')).toBe('+ mysql -p[secret WIFI]')
  expect(hide('Port 3000', 'serve $PORT')).toBe('Port 3000')
})

test('the name of a secret that was taken away is no name for a folder, and other words in brackets are', () => {
  new HiddenSecrets({ GONE: 'tok-0815-blue' })
  const secrets = new HiddenSecrets({}, () => false)
  expect(() => secrets.restorePath('[secret GONE]/b.txt')).toThrow('no secret of yours any more')
  expect(secrets.restorePath('[secret SANTA].txt')).toBe('[secret SANTA].txt')
})

test('a plain secret is cut off with its line, and comes back into its file', () => {
  const secrets = new HiddenSecrets(values)
  expect(secrets.hide('MAIL_PASSWORD=sonnen', { end: true })).toBe('MAIL_PASSWORD=[secret MAIL_PASSWORD]')
  expect(secrets.restore('A=[secret PORT]', value => 'PORT=3000'.includes(value))).toBe('A=3000')
})
