/*
 * Tries the word search on questions and texts in many scripts: which words count, whether a text
 * has one, how texts are ranked, and where a find begins in the text as it was written. The cases
 * go from single words by way of whole queries to places, each resting on the comparable form that
 * the search gives to both sides. Ranking needs an order of calls: all texts are looked at before
 * any is weighed.
 */
import { expect, test } from 'vitest'
import { comparable, matchFor, placeInText, WordWeights, wordsOf } from './search-words.ts'

// "Hund" allows two more letters, and "Hundert" has three. "Thé" counts although "the" doesn't,
// since common words are left out before the accents are.
test.each([
  ['When is Ana’s birthday?', 'Ana has her birthday in May', true],
  ['any allergies?', 'Allergy: nuts', true],
  ['allergies', 'Leo is allergic to nuts', true],
  ['Allergien der Katzen', 'Allergie', true],
  ['Katzen', 'Unsere Katze', true],
  ['Kinder', 'Das Kind', true],
  ['аллергии', 'У Лео аллергия', true],
  ['Freund', 'Meine Freundin', true],
  ['What does she cook?', 'Hobbies: cooking', true],
  ['the next meeting', 'They meet on Friday', true],
  ['When did they marry?', 'Married since 2010', true],
  ['Hund', 'Hundert Euro', false],
  ['party', 'My partner', false],
  ['Amy', 'I am here', false],
  ['bus', 'Buy milk', false],
  ['ana', 'A banana and an analysis', false],
  ['Zu\u0308rich', 'We met in Z\u00fcrich', true],
  ['When did Jose see Krakow?', 'José Müller lives there', true],
  ['Łódź', 'lodz', true],
  ['strasse', 'Große Straße', true],
  ['Apfelstrudel', 'Ap\u00adfel\u00adstru\u00addel', true],
  ['Ap\u00adfel', 'Apfel', true],
  ['flour', 'Two cups of ﬂour', true],
  ['Istanbul', 'İSTANBUL', true],
  ['her email address', 'Anas E-Mail: ana@example.com', true],
  ['her e-mail', 'Email: ana@example.com', true],
  ['Masri', 'Nur Al-Masri', true],
  ['Thé?', 'Un thé, merci', true],
  ['हिन्दी कहाँ सीखी', 'मैंने हिन्दी दिल्ली में सीखी', true],
  ['हिन्दी', 'हिन्दू', false],
  ['東京に行ったのはいつですか', '去年、東京に行きました。', true],
  ['我的生日是什么时候?', '生日:五月三日', true],
  ['วันเกิดของแอนา', 'แอนา: วันเกิด 3 พฤษภาคม', true],
  ['아나의 생일이 언제야?', '아나: 생일은 5월 3일', true],
  ['متى عيد الميلاد؟', 'عيد ميلاد آنا في مايو', true],
  ['מתי יום ההולדת', 'יום הולדת: מאי', true],
])('“%s” and “%s” have a word in common: %s', (question, text, isFound) => {
  expect(new WordWeights(wordsOf(question)).find(text).length > 0).toBe(isFound)
})

// A language is recognized by two of its common words: "die" alone stays beside "Rex", but "die"
// goes with "wie" and "heißt". Where nothing would be left, as of "Wie ist das?", all words are
// kept.
test.each([
  ['Wie heißt die Katze?', ['katze']],
  ['Quel est le nom de la chatte ?', ['nom', 'chatte']],
  ['¿Dónde está la llave?', ['llave']],
  ['Где мой ключ?', ['ключ']],
  // Alone they may be what is looked for.
  ['When did Rex die?', ['rex', 'die']],
  ['LA trip', ['la', 'trip']],
  ['Wie ist das?', ['wie', 'ist', 'das']],
])('of “%s” only these words count: %s', (question, words) => {
  expect(wordsOf(question)).toEqual(words)
})

test('what was searched for is found as it was written, signs and parts of words too', () => {
  const match = matchFor('c++ ott')
  expect(match.isWhole('The OTTER writes C++')).toBe(true)
  expect(match.isWhole('ott writes C')).toBe(false)
  // Without the check for an empty query, every text would hold all of its no words.
  expect(matchFor(' ').isWhole('anything')).toBe(false)
})

// For "tea", two of three texts have the word, which then weighs 13. "Green tea" gets 13 + 1 + 1 =
// 15, "Two teas" 14, and "Instead", which has it only inside another word, 13 / 2 + 1 = 7.5.
test.each([
  ['Tim', ['Tim was here', 'Sometimes it takes time']],
  ['tea', ['Green tea', 'Two teas', 'Instead']],
  ['the garden party', ['At the  garden\nparty!', 'A party in the garden', 'The gardener left the party', 'A garden']],
  ['"message 1"', ['Message 1 of chat 4', 'Message 12 of chat 14', 'A message']],
  ['東京に', ['去年、東京に行きました。', '東京']],
  ['c++', ['In C++, of course', 'A c']],
  ['Paul', ['Paul sings', 'Paula sings']],
  [
    'birthday of Tim',
    ['The birthday of Tim', 'Tim has his birthday in May', 'Sometimes a birthday is out of the question', 'Tim'],
  ],
])('of what “%s” finds, the nearest comes first', (query, texts) => {
  const { look, weigh } = matchFor(query)
  const looks = texts.map(look)
  // Weights depend on how many texts were counted, so this can't be done in the same pass as the
  // looking. "A c" has nothing of "c++" and gives null.
  const weights = looks.map(look => (look ? weigh(look) : 0))
  expect(looks[0]!.isWordForWord).toBe(true)
  expect(weights).toEqual(weights.toSorted((one, other) => other - one))
  // Equal weights would pass the sorting above, so ties are ruled out here.
  expect(new Set(weights).size).toBe(texts.length)
})

test('what was found is found in its text: word for word, else by a word that counts', () => {
  // A place of -1 would cut out the last letter, so a miss is tested on `placeIn` itself.
  const found = (query: string, text: string) => text.slice(matchFor(query).placeIn(text))
  expect(found('the shed', 'Then the Śhed, behind the shed')).toMatch(/^the Śhed/)
  expect(found('When is the birthday of Tim?', 'This is the time. Tim has his birthday in May')).toMatch(/^Tim has/)
  // The filler pushes the cat beyond the first parts of 300 letters, and the "die" before it must
  // not count.
  const german = `Das ist die Stadt. ${'Sie ist schön. '.repeat(50)}Die Katze heisst Mimi`
  expect(found('Wie heisst die Katze?', german)).toBe('Katze heisst Mimi')
  expect(matchFor('bees').placeIn('Nothing')).toBe(-1)
})

test.each(['Große Straße in Łódź', 'Zu\u0308rich, Łódź', 'İ ß 한국 Łódź'])(
  'a place found in “%s” is its place there',
  text => {
    // Longer than the pieces of 1,000 that are skipped whole. Each "ß" adds a letter to the
    // comparable form, so by the last copy the two places lie hundreds apart.
    const long = text.repeat(200) + text.replace('Łódź', 'Kraków')
    expect(text.slice(placeInText(text, comparable(text).indexOf('lodz')))).toBe('Łódź')
    expect(long.slice(placeInText(long, comparable(long).indexOf('krakow')))).toBe('Kraków')
  },
)
