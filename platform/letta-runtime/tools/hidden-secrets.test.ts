import { expect, test } from 'vitest'
import { HiddenSecrets } from './hidden-secrets.ts'

const values = {
  DB_PASSWORD: 'x7$Kq!2',
  API_TOKEN: 'tok_1a2b3c4d5e',
  WORDS_KEY: 'correct horse battery',
  SHOP_DB: 'postgres://app:sunshine@db/shop',
  HOOK: 'https://hooks.example.com/T01/9fKq2LxPzR7w',
  ODD: 'k\'ey ü&<9>"a!',
  SIM_PIN: '1987',
  MAX_TOKENS: '4096',
  WIFI: 'sunshine',
  MAIL_PASSWORD: 'sonnenschein',
  SMTP_USER: 'ana@example.com',
  SHOP_URL: 'https://q9x8w7v6.example.com/menu',
  REGION: 'us-east-1',
  FOLDER: '/home/ana/My shop',
  BORN: '1987-05-01T10:00',
  CACHE: 'none',
  GIT_URL: 'https://ana:ghp9fKq2LxPzR7w@github.com/ana/shop.git',
  GITHUB_USER: 'ana87x2',
  TEST_PASSWORD: 'password',
  NAS_PASSWORD: 'Sommer2024',
  FTP_PASSWORD: 'Hund#2024?',
  SHOP_API: 'https://ana:p%40ss9x!@shop.example/api',
  SIGNING_KEY: '-----BEGIN KEY-----\\nMIIEvQIBADANBgkqhkiG9w0\\n-----END KEY-----',
  CLIENT:
    '{"type":"","name":"My\\nshop","client_id":"42.apps.example.com","client_secret":"GOCSPX-7w9fKq2LxPzR","old":["q7Zr2LxPw9K"]}',
}
const hide = (text: string, command = '') => new HiddenSecrets(values, () => false, command).hide(text)

test.each([
  ['It was x7$Kq!2, I think', 'It was [secret DB_PASSWORD], I think'],
  ['Bearer tok_1a2b3c4d5e; correct horse battery', 'Bearer [secret API_TOKEN]; [secret WORDS_KEY]'],
  ['a=postgres://app:sunshine@db/shop', 'a=[secret SHOP_DB]'],
  ['see https://hooks.example.com/T01/9fKq2LxPzR7w', 'see [secret HOOK]'],
  // As a shell, an address, a page, a program and a sign-in write them.
  ['A="x7\\$Kq!2"; x7\\$Kq\\!2', 'A="[secret DB_PASSWORD]"; [secret DB_PASSWORD]'],
  ['- PASS=x7$$Kq!2', '- PASS=[secret DB_PASSWORD]'],
  ['x7%24Kq%212 x7%24Kq!2', '[secret DB_PASSWORD] [secret DB_PASSWORD]'],
  ['k%27ey+%C3%BC%26%3C9%3E%22a%21', '[secret ODD]'],
  ['k&#39;ey ü&amp;&lt;9&gt;&quot;a!', '[secret ODD]'],
  ['"k\'ey \\u00fc&<9>\\"a!"', '"[secret ODD]"'],
  [`Basic ${btoa('ana:tok_1a2b3c4d5e')}`, 'Basic YW5hOn[secret API_TOKEN]'],
  // As people choose them, wherever they stand.
  ['--pass Sommer2024; - value: Hund#2024?', '--pass [secret NAS_PASSWORD]; - value: [secret FTP_PASSWORD]'],
  // The password of an address, and the lines of a key that is kept in one.
  ['https://ana:ghp9fKq2LxPzR7w@github.com/ana/site.git', 'https://ana:[secret GIT_URL]@github.com/ana/site.git'],
  [`Basic ${btoa('ana:ghp9fKq2LxPzR7w')}`, 'Basic [secret GIT_URL]=='],
  [`PGPASSWORD=p@ss9x! ${btoa('ana:p@ss9x!')}`, 'PGPASSWORD=[secret SHOP_API] [secret SHOP_API]='],
  ['BEGIN\nMIIEvQIBADANBgkqhkiG9w0\nEND', 'BEGIN\n[secret SIGNING_KEY]\nEND'],
  ['installed 42.apps.example.com GOCSPX-7w9fKq2LxPzR', 'installed 42.apps.example.com [secret CLIENT]'],
  ["client_secret old ['q7Zr2LxPw9K']", "client_secret old ['[secret CLIENT]']"],
])('a value that no text has by chance is hidden everywhere: %s', (text, hidden) => {
  expect(hide(text)).toBe(hidden)
})

test('any other is hidden right behind its own name', () => {
  const text = Object.entries({ ...values, CACHE: '' }).map(
    ([name, value]) => `${name}=${value}\n"${name}": "${value}"`,
  )
  const hidden = Object.keys(values).map(name => `${name}=[secret ${name}]\n"${name}": "[secret ${name}]"`)
  expect(hide(text.join('\n'))).toBe(hidden.join('\n').replaceAll('[secret CACHE]', ''))
  expect(hide('mail_password: sonnenschein')).toBe('mail_password: [secret MAIL_PASSWORD]')
})

test.each([
  ['The password: sonnenschein', 'The password: [secret MAIL_PASSWORD]'],
  ['login ana password sonnenschein', 'login ana password [secret MAIL_PASSWORD]'],
  ['imap://ana:sonnenschein@mail.example', 'imap://ana:[secret MAIL_PASSWORD]@mail.example'],
])('and a password where any would stand: %s', (text, hidden) => {
  expect(hide(text)).toBe(hidden)
})

test('a secret that is a part of another one has its own name', () => {
  const secrets = new HiddenSecrets({ GIT_URL: values.GIT_URL, GIT_TOKEN: 'ghp9fKq2LxPzR7w' })
  expect(secrets.hide(`GIT_TOKEN=ghp9fKq2LxPzR7w\n${values.GIT_URL}`)).toBe(
    'GIT_TOKEN=[secret GIT_TOKEN]\n[secret GIT_URL]',
  )
})

test.each([
  'Ana,1987,Rome; const PAGE = 4096; MAX_TOKENS = 40960',
  'const CACHE = none; More sunshine and sonnenschein; http://localhost:4096',
  'https://github.com/ana87x2/site',
  'Invite ana@example.com to https://q9x8w7v6.example.com/menu on 1987-05-01T10:00',
  'region = "us-east-1" in /home/ana/My shop',
  '+49 1987 4455',
  'login({ password: password })',
])('and left where another text has it: %s', text => {
  expect(hide(text)).toBe(text)
})

test('what a command says of a secret that it uses is hidden', () => {
  expect(hide('Hello sunshine! c3Vuc2hpbmU', 'echo "Hello $WIFI!"')).toBe('Hello [secret WIFI]! [secret WIFI]')
  expect(hide('Hello sunshine!', 'cd a\nWIFI=sunshine ./hello')).toBe('Hello sunshine!')
  // It says the word itself.
  expect(hide('owner: sunshine', 'PGPASSWORD=$WIFI psql -U sunshine')).toBe('owner: sunshine')
})

test('what a cut has left of a secret is hidden', () => {
  const secrets = new HiddenSecrets(values)
  expect(secrets.hide('MAIL_PASSWORD=sonnen', { end: true })).toBe('MAIL_PASSWORD=[secret MAIL_PASSWORD]')
  expect(secrets.hide('the sonnen', { end: true })).toBe('the sonnen')
  expect(secrets.hide('3c4d5e and tok_1a2', { start: true, end: true })).toBe(
    '[secret API_TOKEN] and [secret API_TOKEN]',
  )
})

test('the name of a secret that was taken away is no name for a folder, and other words in brackets are', () => {
  new HiddenSecrets({ GONE: 'tok-0815-blue' })
  const secrets = new HiddenSecrets({}, () => false)
  expect(() => secrets.restorePath('[secret GONE]/b.txt')).toThrow('no secret of yours any more')
  expect(secrets.restorePath('[secret SANTA].txt')).toBe('[secret SANTA].txt')
})

test('a secret comes back as it was written in that place', () => {
  const secrets = new HiddenSecrets({ P: 'p@ss w0rd!', PIN: '1987' })
  const inAddress = 'URL=postgres://app:p%40ss%20w0rd!@old/db'
  const shown = 'URL=postgres://app:[secret P]@old/db'
  expect(secrets.original(`${shown}\n`, `A=1\r\n${inAddress}\r\nB=2`)).toBe(`${inAddress}\n`)
  expect(secrets.restore('DB=postgres://me:[secret P]@new/db', inAddress)).toBe(
    'DB=postgres://me:p%40ss%20w0rd!@new/db',
  )
  const both = `P=p@ss w0rd!\n${inAddress}`
  expect(secrets.restore(`# All\n${shown}\nP=[secret P]`, both)).toBe(`# All\n${inAddress}\nP=p@ss w0rd!`)
  expect(() => secrets.original('[secret P]', both)).toThrow('several forms')
  const encoded = `data:\n  password: ${btoa('p@ss w0rd!')}\n`
  expect(secrets.restore('# New\n  password: [secret P]==\n', encoded)).toBe(encoded.replace('data:', '# New'))
  const withOthers = `To [secret SANTA]: ${inAddress}`
  expect(secrets.restore(`# ${shown}`, withOthers)).toBe(`# ${inAddress}`)
  // It isn't there at all.
  expect(secrets.restore('PIN=[secret PIN]', 'Eve +49 1987 4455')).toBe('PIN=[secret PIN]')
})

test.each([
  ['tok9-fKq2LxP', 'KEY=tok9-fKq2LxP', 'NEW_KEY="[secret KEY]"', 'NEW_KEY="tok9-fKq2LxP"'],
  ['ab+cd/Ef9Gh1==', 'key: ab+cd/Ef9Gh1==', 'other: [secret KEY]', 'other: ab+cd/Ef9Gh1=='],
  ['ab+cd/Ef9Gh1==', 'KEY=ab+cd/Ef9Gh1==', 'URL=https://x.example/?sig=[secret KEY]', null],
  [
    'a"b\\c9-xyz',
    '{"user":"app","key":"a\\"b\\\\c9-xyz"}',
    '{\n  "key": "[secret KEY]"\n}',
    '{\n  "key": "a\\"b\\\\c9-xyz"\n}',
  ],
  ['x7#Kq!m2', 'KEY=x7#Kq!m2', '# KEY=[secret KEY]', '# KEY=x7#Kq!m2'],
  ['x7$Kq!m2', `curl -d '{"key":"x7$Kq!m2"}'`, 'KEY="[secret KEY]"', null],
  ['a"b\\c9-xyz', `KEY='a"b\\c9-xyz'`, 'PGPASSWORD="[secret KEY]"', null],
  ['x9&Kq<2a', '<key>x9&amp;Kq&lt;2a</key>', '<pass>[secret KEY]</pass>', '<pass>x9&amp;Kq&lt;2a</pass>'],
  ['Summer-2026', `  key: ${btoa('Summer-2026')}`, '  db-key: [secret KEY]', null],
])('%j from %j gets to a new place only where it is written alike: %j', (value, file, text, expected) => {
  const restored = () => new HiddenSecrets({ KEY: value }).restore(text, file)
  if (expected === null) expect(restored).toThrow('written in another way')
  else expect(restored()).toBe(expected)
})

test('the lines of a key stay in their order', () => {
  const lines = ['MIIEvQIBADANBgkqhkiG9w0', 'AbCdEfGhIjKlMnOpQrStUvW']
  const secrets = new HiddenSecrets({ KEY: `-----BEGIN KEY-----\n${lines.join('\n')}\n-----END KEY-----` })
  const file = `-----BEGIN KEY-----\n${lines.join('\n')}\n-----END KEY-----\n`
  const shown = '[secret KEY]\n[secret KEY]'
  expect(secrets.restore(`# Mine\n${shown}`, secrets.original(shown, file))).toBe(`# Mine\n${lines.join('\n')}`)
  expect(() => secrets.restore('[secret KEY]', file)).toThrow('several forms')
})
