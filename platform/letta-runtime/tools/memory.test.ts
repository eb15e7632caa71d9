/*
 * Runs the memory tools against real stores and checks both the texts they return and the files
 * they leave behind. Tests for notes on disk begin with a companion in a temporary folder, write
 * notes past the tools with `put` or through them, and then look, change or search. What a chat
 * has seen lives in its context, so tests about rewriting keep one context across calls, while
 * plain looks get a new one each time. Several tests build up one folder step by step, so later
 * expectations depend on the notes put there before. The last test does the same for an account,
 * with repositories attached through a local cloud.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../../cloud/index.ts'
import { temporaryFolder } from '../../temporary-folder.fixture.ts'
import { callService } from '../store/account-service.ts'
import { openCloudStore } from '../store/cloud-store.ts'
import { openStore } from '../store/store.fixture.ts'
import type { Memory, StoredMessage } from '../store/store.ts'
import { coreMemory } from '../turns/context/core-memory.ts'
import { compilePrompt } from '../turns/context/prompt.ts'
import { toolsFor } from '../turns/context/small-models.ts'
import { HiddenSecrets } from './hidden-secrets.ts'
import { historyTool } from './history.ts'
import { IN_LONGER_WORDS, memoryTools } from './memory.ts'
import { questionTool } from './question.ts'
import { SeenFiles } from './seen-files.ts'
import { Skills, skillTool } from './skill.ts'
import type { Input, ToolContext } from './tool.ts'

/**
 * The one secret that the tools know here. Tests on secrets count on the name KEY and this value:
 * a model writes `[secret KEY]`, and the file gets the value.
 */
const secrets = async () => new HiddenSecrets({ KEY: 'tok-4711-green' })

/**
 * Holds just the fields listed here. The cast hides that from the type checker, so a tool that
 * reads another field gets undefined. Each call makes its own `SeenFiles`, so tests in which one
 * call must know of an earlier one have to keep the returned object.
 */
const contextOf = (memory: Memory) =>
  ({
    memory,
    signal: new AbortController().signal,
    commitPrefix: '',
    secrets,
    // What a call has seen is known to the next one.
    seen: Object.assign(new SeenFiles(), { calls: ['call'] }),
    window: 128_000,
    callId: 'call',
    // By default no note is known from the prompt alone and none has changed since. The test on
    // saving at the same moment replaces both.
    isOnlyInPrompt: async () => false,
    changedNotes: async () => [],
  }) as unknown as ToolContext

/** A call with its result, as a model is asked with them. */
const told = (id: string) =>
  [
    { role: 'assistant', content: [{ type: 'toolCall', id, name: '', arguments: {} }] },
    { role: 'toolResult', toolCallId: id, content: [] },
  ] as unknown as StoredMessage[]

/**
 * The tool is taken by its place: the first of `memoryTools` is the one that other tests call by
 * the name Memory. Every look has a fresh context, so nothing seen carries over from one to the
 * next.
 */
const lookInto = (memory: Memory) => async (input: Input) => String(await memoryTools[0]!.run(input, contextOf(memory)))

/**
 * The memory is a real folder on disk. `put` writes there directly, so its notes get no front
 * matter, no ending and no check from the tools, as if somebody had written them by hand.
 */
async function localCompanion() {
  const store = openStore(temporaryFolder())
  const agent = await store.createAgent({ name: 'Fern' })
  const memory = store.memory(agent.id)
  function put(path: string, text: string | Buffer) {
    // Writing a file fails where its folder is missing, so the parents come first. With
    // `recursive` it's no error if they exist already.
    mkdirSync(dirname(join(memory.folder, path)), { recursive: true })
    writeFileSync(join(memory.folder, path), text)
  }
  return { store, agent, memory, put }
}

test('an imported history is found when it is asked for, and crowds out none of the notes', async () => {
  const { store, agent, memory, put } = await localCompanion()
  // All 250 speak of bees. If each match counted the same, they would push the note on dancing
  // bees and the companion's own note out of the results below.
  for (let number = 0; number < 250; number++) put(`history/chatgpt-2024-05/${number}.md`, 'Bees, once more.')
  // One single long line: 9,900 characters stand before “Bees dance.” and about 5,400 after it. A
  // result can therefore show just a cutout, with an ellipsis at both ends.
  put(
    'history/claude-undated/hive.md',
    `---\nname: hive\n---\n\n${'Much else. '.repeat(900)}Bees dance. ${'More. '.repeat(900)}`,
  )
  put('history/claude-undated/MEMORY.md', '# Claude: undated')
  put('history/MEMORY.md', '# History\n\n- [Claude · undated](claude-undated/): 1 conversations')
  put('history/imports-claude.md', '---\nname: imports-claude\n---\n\n- Attribution: the name chosen for this import')
  put('MEMORY.md', '# Memory\n\n- [History](history/): Past conversations')
  // Enough notes that the list in the prompt has to be cut. It must end with one of the
  // companion's own notes and the hint that there are more, not with a path from the history.
  for (let number = 0; number < 199; number++) put(`people/${number}.md`, 'A friend.')
  put('work/bees.md', 'I keep bees.')
  put('notes/phone.txt', 'Milk')

  const chat = { agent_id: agent.id, conversation_id: 'default' }
  const { content } = await compilePrompt(store, chat, agent, await store.retrieveConversation(chat), 128_000)
  expect(content).toMatch(/- work\/bees\.md\n\(There are more: .*\)\n<\/memory>$/)

  const look = lookInto(memory)
  // Without a query, only the files directly in the history folder are listed, and none of the
  // hundreds of conversations below it.
  expect((await look({})).match(/^- history.*/gm)).toEqual(['- history/MEMORY.md', '- history/imports-claude.md'])
  const found = (await look({ query: 'Do bees dance?' })).split('\n')
  // 21 lines and the closing hint. The companion's own note leads although it lacks “dance”. Then
  // comes the conversation that has both words, before the 250 with one.
  expect(found).toHaveLength(22)
  expect(found.at(-1)).toMatch(/^\(There is more on this\./)
  expect(found[0]).toBe('work/bees.md:1: I keep bees.')
  expect(found[1]).toMatch(/^history\/claude-undated\/hive\.md:1: ….{100,}Bees dance\..{100,}…$/)
  // The word “name” stands in the front matter of the conversations and in the text of the import
  // note. Neither that note nor an index may come up as an answer to such questions.
  for (const query of ['What do you know?', 'What is my name?'])
    expect(await look({ query })).not.toMatch(/history\/(?:\)|MEMORY|imports)/)
  // A path to a folder gives the text of its MEMORY.md.
  expect(await look({ path: 'history/claude-undated/' })).toBe('# Claude: undated')

  // The sentence ends the line, after 990 other characters. So the cutout begins with an ellipsis,
  // has more room in front, and ends without one.
  put('history/claude-undated/parrot.md', `${'Much else. '.repeat(90)}The parrot is called Tobermory.`)
  expect(await look({ query: 'parrot' })).toMatch(
    /^history\/claude-undated\/parrot\.md:1: ….{300,}The parrot is called Tobermory\.$/,
  )

  // The note writes the word with a hyphen and the query without one, and they must still meet.
  put('history/claude-undated/leo.md', 'Leo’s E-Mail: leo@example.com')
  expect(await look({ query: 'email' })).toContain('leo@example.com')
  // Index 0 is March, so `month + 3` gives 2023-03, 2023-04 and 2023-05. The file name begins with
  // 05 in all three, and so a search that takes any 05 for the month would find the wrong
  // conversation.
  for (const [month, name] of ['March', 'April', 'May'].entries()) {
    const file = `history/chatgpt-2023-0${month + 3}/05-oats`
    const front = `---\nname: 05-oats\ndescription: ChatGPT conversation from 5 ${name} 2023: "Oats", 21 messages\n---`
    const about = `Imported from ChatGPT. Started 5 ${name} 2023. 21 messages. ChatGPT id: 7`
    const said = `**Robin** · 2023-0${month + 3}-05 14:07 UTC\n\nOats for breakfast.\n\n`.repeat(21)
    put(`${file}.md`, `${front}\n\n# Oats\n\n${about}\n\n${said}\nContinues in [[${file}-part-2.md]].`)
  }
  // The three conversations differ in nothing but their month, so it alone must decide, whether
  // given as a number or as a word.
  for (const query of ['oats 2023-05', 'What did I say about oats in May 2023?'])
    expect(await look({ query })).toMatch(/^history\/chatgpt-2023-05\/05-oats\.md:\d+: Oats/)

  // The title goes into the description only, as the body gets just `said`. That way a test can
  // set apart a word in the title from one in the text.
  const kitchen = (name: string, said: string) =>
    put(`history/${name}.md`, `---\ndescription: ChatGPT conversation: "${basename(name)}", 2 messages\n---\n\n${said}`)
  for (let number = 0; number < 30; number++) kitchen(`chatgpt-2024-01/Soup ${number}`, 'Your kitchen needs a pot.')
  // Eight paragraphs with the word: seven alike and a last one that differs. All eight are
  // expected among the hits, so that the last isn't lost behind the repetitions.
  kitchen('chatgpt-2024-02/New kitchen', `${'The kitchen is old.\n\n'.repeat(7)}So we take an oak kitchen.`)
  kitchen('chatgpt-2024-03/Kitchen floor', 'Cork for the kitchen, then.')
  const kitchens = await look({ query: 'kitchen' })
  const hits = kitchens.split('\n').map(hit => /[^/]+(?=\.md)/.exec(hit)?.[0])
  // Conversations with the word in their title come before the 30 that only mention it, and of two
  // such titles the later month comes first. That makes one line for the floor, eight for the new
  // kitchen, and then the first soup.
  expect(hits.slice(0, 10)).toEqual(['Kitchen floor', ...Array(8).fill('New kitchen'), 'Soup 0'])
  // What was decided stands at the end.
  expect(kitchens).toContain('So we take an oak kitchen.')

  // Listed from oldest to newest, with the day at the start of the file name: `2024-06/20` becomes
  // `history/chatgpt-2024-06/20-knee.md`.
  const days = ['2023-02/12', '2024-06/03', '2024-06/20', '2026-03/01']
  for (const day of days) put(`history/chatgpt-${day}-knee.md`, 'My knee, once more.\n\n'.repeat(6))
  const knees = (await look({ query: 'How is my knee?' })).match(/\d{4}-\d\d\/\d\d/g)
  // The set drops repeated hits of one file but keeps the order in which files first appear.
  // Newest comes first, also within a month: 2024-06/20 before 2024-06/03.
  expect([...new Set(knees)]).toEqual(days.toReversed())

  // Japanese puts no blanks between words, so the word has to be found inside an unbroken run of
  // characters.
  put('history/claude-undated/trip.md', '去年、東京に行きました。')
  expect(await look({ query: '東京' })).toBe('history/claude-undated/trip.md:1: 去年、東京に行きました。')
})

test('a note is found by its name, its headings and the words of a question', async () => {
  const { memory, put } = await localCompanion()
  const ana = [
    '---',
    'name: Ana Gruber',
    'description: A friend from school',
    '---',
    '# Ana',
    '## Allergies',
    'Nuts.',
    '## Birthday',
    'The third of May.',
    '## Owes me a book',
  ]
  // The numbers expected below count from the first line after the front matter: “# Ana” is 1, “##
  // Allergies” 2, “Nuts.” 3 and “The third of May.” 5.
  put('p1.md', ana.join('\n'))
  put('tea.md', 'Tea for the birthday of Leo.')
  put('diary/1.md', 'Read about allergies.')
  const look = lookInto(memory)
  // A heading that fits is answered with the line below it, and the heading is named in brackets.
  // It also ranks before a note that has the word in its plain text.
  expect(await look({ query: 'allergies' })).toBe(
    'p1.md:3: Nuts. (under “Allergies”)\ndiary/1.md:1: Read about allergies.',
  )
  // Both notes have “birthday”, but only one is about Ana. The curved apostrophe in the question
  // mustn't hide her name.
  expect((await look({ query: 'When is Ana’s birthday?' })).split('\n')[0]).toBe(
    'p1.md:5: The third of May. (under “Birthday”)',
  )
  // A hit in the description has no line number.
  expect(await look({ query: 'school' })).toContain('p1.md: A friend from school')
  // Nothing stands under this heading, so it is given itself.
  expect(await look({ query: 'book' })).toBe('p1.md:6: Owes me a book')
  // The common words of every language say nothing.
  put('reise.md', '- Wann hat der Zug Verspätung?\n'.repeat(9))
  // The nine lines share “Wann hat” with the question, the other note shares only “Leo”. The name
  // has to weigh more, however often the common words are repeated.
  expect(await look({ query: 'Wann hat Leo Geburtstag?' })).toMatch(/^tea\.md:1: /)
  // Here the word stands only in the file name, and there only as the end of a longer one. Such
  // hits come below the line `IN_LONGER_WORDS`, and the plural “Suppen” finds them too.
  put('rezepte/linsensuppe.md', 'Mit Essig.')
  put('garten.md', 'Der Zahnarzttermin ist am Dienstag.')
  for (const query of ['Suppe', 'Welche Suppen kennst du?'])
    expect(await look({ query })).toBe(`${IN_LONGER_WORDS}\nrezepte/linsensuppe.md:1: Mit Essig.`)
  // This note has both words on their own, while the one on the garden has them only joined into
  // one. The newline in the expectation makes sure that the joined one is found but doesn't come
  // first.
  put('geld.md', 'Ein Termin beim Steuerberater. Den Zahnarzt bezahlt.')
  for (const query of ['Wann muss ich zum Zahnarzt?', 'Zahnarzt Termin'])
    expect(await look({ query })).toContain('\ngarten.md:1: ')
  put('closed.md', 'The school is closed.')
  // The other note shares one word of five with the query, and Ana's note has them all. A hit that
  // weak is left out.
  expect(await look({ query: 'Ana Gruber school allergies nuts' })).not.toContain('closed')
  // What only looks alike comes last, and of years of chats not at all.
  put('history/claude-undated/flat.md', 'The rent is 800.\nAmerica is far.')
  // “America” contains “eric”, but it stands in an imported conversation, where a match inside a
  // longer word doesn't count.
  expect(await look({ query: 'Who is Eric?' })).toBe('Nothing in the memory speaks of that.')
  put('family.md', 'My parents live in Graz.')
  // “parents” contains “rent”. The whole word in the history comes before this partial match, even
  // though the latter is in one of the companion's own notes.
  expect((await look({ query: 'How much is my rent?' })).split('\n')).toEqual([
    'history/claude-undated/flat.md:1: The rent is 800.',
    IN_LONGER_WORDS,
    'family.md:1: My parents live in Graz.',
  ])
  // As a phone gives its notes.
  put('phone/Shed.txt', 'The key lies under the pot.')
  expect(await look({ query: 'Where is the key?' })).toBe('phone/Shed.txt:1: The key lies under the pot.')
  // 40 lines fit, but one note may give ten at most here. The eleventh line says where the rest
  // can be read.
  put('long.md', 'Much about cats.\n'.repeat(40))
  const cats = (await look({ query: 'cats' })).split('\n')
  expect(cats).toHaveLength(11)
  expect(cats.at(-1)).toBe('(More of this stands in long.md: read it with path.)')
  // However often a diary names somebody.
  for (let day = 10; day <= 41; day++)
    put(`diary/20${day}-05-01.md`, '---\nname: day\ndescription: Had tea with Ana.\n---\nHad tea with Ana.')
  // The name has the form of a year and month but is no date. The note must still come before the
  // diary, whose 32 entries all name Ana.
  put('tables/4831-92.md', 'Ana’s.')
  const tea = await look({ query: 'Who is Ana?' })
  expect(tea).toMatch(/^tables\/4831-92\.md.*^diary/ms)
  expect(tea).toMatch(/^p1\.md: A friend from school$/m)
  // After 30 lines a single one remains, which tells how many more there are.
  expect(tea.split('\n').slice(30)).toEqual([
    expect.stringMatching(/^\(And \d+ more lines\. Further words find fewer\.\)$/),
  ])
  const days = tea.match(/(?<=diary\/)\d+/g)!
  // Ana stands in both the description and the text of each entry, yet no day may appear twice.
  // The order is from the newest day to the oldest.
  expect(days).toEqual([...new Set(days)].sort().reverse())
  expect(days[0]).toBe('2041')
})

// The steps build on each other: `facts.md` is created, refused, rewritten, corrected and at last
// deleted, so none can be moved or dropped alone.
test('a note gets its ending, goes only on purpose, and stands as it was after a refusal', async () => {
  const { memory } = await localCompanion()
  const context = contextOf(memory)
  // A rejection is turned into its message, so that answers and refusals can be compared alike.
  // All calls share one context, and so what one has seen counts for the next.
  const call = (name: string, input: Input) =>
    Promise.resolve(memoryTools.find(tool => tool.name === name)!.run(input, context)).catch(error => error.message)
  expect(await call('memory_insert', { path: 'facts', text: 'Ana sails.' })).toBe('Saved facts.md.')
  // Rewriting takes `content`, where inserting takes `text`. A wrong name for it must be refused,
  // not taken for an empty note.
  expect(await call('memory_rethink', { path: 'facts.md', text: 'Ana rows.' })).toMatch('"content" is missing')
  // 27,000 characters are too many for a note. The next read shows that the old text is still
  // there.
  const refusal = await call('memory_rethink', { path: 'facts', content: 'Ana rows.'.repeat(3000) })
  expect(refusal).toMatch(/a memory file may have[\s\S]*\n\nNothing was changed\.$/)
  expect(refusal).not.toContain('stays in the memory folder')
  expect(await call('Memory', { path: 'facts' })).toContain('Ana sails.')
  // A placeholder for omitted text would replace the real text for good, so the whole has to be
  // written out.
  expect(await call('memory_rethink', { path: 'facts', content: 'Leo rows.\n[… rest unchanged …]' })).toMatch(
    'write out',
  )
  // As a prompt shows it.
  expect(await call('memory_rethink', { path: 'facts', content: 'Ana dives.' })).toBe('Saved facts.md.')
  expect(await memory.read('facts.md')).toBe('---\nname: facts\ndescription: Ana dives.\n---\n\nAna dives.')
  // The old text stands in the file twice, in the text and in the description made from it. That
  // mustn't count as ambiguous, and the description follows the change.
  expect(await call('memory_replace', { path: 'facts', old_string: 'Ana dives', new_string: 'Ana “flies”' })).toBe(
    'Saved facts.md.',
  )
  await call('memory_insert', { path: 'facts', text: 'Leo too.' })
  // Two of the three lines are in the note already. Adding them again would double them.
  expect(await call('memory_insert', { path: 'facts', text: 'Ana “flies”.\nLeo too.\nMia not.' })).toMatch(
    'Give only what is new',
  )
  expect(await memory.read('facts.md')).toMatch(/^description: Ana “flies”. Leo too.$/m)
  await call('memory_replace', {
    path: 'facts',
    old_string: 'description: Ana “flies”. Leo too.',
    new_string: 'description: Ana',
  })
  expect(await memory.read('facts.md')).toMatch(/^description: Ana$/m)
  expect(await call('memory_rethink', { path: 'leo', content: 'Leo cooks.' })).toBe('Saved leo.md.')
  // 19 characters a line make 76,000, more than one answer may hold, so reading takes two calls.
  const whole = 'A line of a story.\n'.repeat(4000)
  await memory.write('long.md', whole)
  const first = await call('Memory', { path: 'long' })
  expect(first.length).toBeLessThan(51_000)
  const character = Number(/goes on with character (\d+)\.\)$/.exec(first)?.[1])
  const second = await call('Memory', { path: 'long', character })
  // Characters are counted from 1. If the hint names character n, the first part holds n - 1 of
  // them, and what follows the hint's cut is the second part. Together they must lose nothing and
  // repeat nothing.
  expect(first.slice(0, character - 1) + second).toHaveLength(whole.length)
  expect(second).toMatch(/^A line/)
  // As the tools for files show it.
  await call('memory_insert', { path: 'key', text: 'Key: tok-4711-green', description: 'A key' })
  // The model knows the value only by its placeholder, so both the text to find and the new one
  // are translated before the file is touched.
  await call('memory_replace', { path: 'key', old_string: 'Key: [secret KEY]', new_string: 'It is [secret KEY]' })
  expect(await memory.read('key.md')).toContain('\nIt is tok-4711-green')
  // A placeholder with an unknown name stays as it was written.
  await call('memory_insert', { path: 'moved', text: 'It is [secret KEY], and no [secret SANTA]' })
  expect(await memory.read('moved.md')).toContain('\nIt is tok-4711-green, and no [secret SANTA]')
  expect(await call('memory_replace', { path: 'moved', old_string: 'It is ', new_string: '' })).toMatch(
    /^Saved moved\.md\. .*past chats keep it/,
  )
  expect(await call('memory_rethink', { path: 'facts', delete: true })).toMatch(
    /^Deleted facts\.md\. .*past chats keep it/,
  )
  expect(await call('Memory', { path: 'facts' })).toBe('There is no file facts.md in the memory.')
})

test('a note that somebody wrote by hand can be changed, however long, deep or bare it is', async () => {
  const { memory, put } = await localCompanion()
  put('MEMORY.md', '# Memory')
  // About 27,500 characters, three folders down and without front matter. A rewrite of 27,000 is
  // refused in the test before, but correcting a few words in a note that is already this long
  // must work.
  put('areas/home/garden/plan.md', `Sow on 3 May.\n${'It rained.\n'.repeat(2500)}`)
  put('trips/MEMORY.md', '---\ntags: [travel]\n---\n')
  put('books/dune.md', 'Dune.')
  for (const path of ['trips/MEMORY.md', 'books/dune.md'])
    await memory.write(path, `${await memory.read(path)}\nGood.`, `Edit ${path}`)
  const replace = memoryTools.find(({ name }) => name === 'memory_replace')!
  const change = { path: 'areas/home/garden/plan.md', old_string: '3 May', new_string: '15 May' }
  expect(await replace.run(change, contextOf(memory))).toBe('Saved areas/home/garden/plan.md.')
  // The note still begins with its text: the correction hasn't added front matter.
  expect(await memory.read('areas/home/garden/plan.md')).toMatch(/^Sow on 15 May\.\n/)
})

test('a document or picture in the memory is neither read nor changed as a note, and may be deleted', async () => {
  const { memory } = await localCompanion()
  // Taken by their order in `memoryTools`, so a change of that order breaks this test.
  const [look, insert, replace, rewrite] = memoryTools.map(tool => (input: Input) => tool.run(input, contextOf(memory)))
  // Written as latin1, each character becomes exactly one byte, and so the file holds bytes that
  // aren't valid UTF-8.
  for (const [path, bytes] of Object.entries({ 'lease.pdf': '%PDF-1.4\n\xe2\xe3', 'me.png': '\x89PNG\r\n\0\0' })) {
    const file = join(memory.folder, path)
    writeFileSync(file, bytes, 'latin1')
    await expect(look!({ path })).rejects.toThrow(`open it as a file: $MEMORY_DIR/${path}`)
    await expect(insert!({ path, text: 'Signed in May.' })).rejects.toThrow('no note')
    // “PDF” and “PNG” do stand in these files. The refusal therefore comes from the kind of file,
    // not from a text that wasn't found.
    await expect(replace!({ path, old_string: bytes.slice(1, 4), new_string: '' })).rejects.toThrow('no note')
    expect(readFileSync(file, 'latin1')).toBe(bytes)
    await rewrite!({ path, delete: true })
    expect(existsSync(file)).toBe(false)
  }
})

test('a new note has a name that any disk and a backup can hold, and an older one is found by its own', async () => {
  const { memory, put } = await localCompanion()
  // Two names that differ once “?” is dropped only by their case. A path that asks for “Old?.md”
  // must reach the first, not the one that its cleaned name would fit.
  put('old?.md', '---\nname: old\ndescription: Old\n---\n')
  put('Old.md', '---\nname: Old\ndescription: Another\n---\n')
  put('cafe\u0301.md', '---\nname: cafe\ndescription: Coffee\n---\n')
  const insert = (path: string) =>
    Promise.resolve(
      memoryTools.find(tool => tool.name === 'memory_insert')!.run({ path, text: 'x' }, contextOf(memory)),
    )
  // The order counts: the first row creates the note that the second finds in spite of other case.
  // “aux” is a reserved name on Windows, so it gets a hyphen. The last row asks with a composed é
  // for a file whose name has a separate accent.
  for (const [path, saved] of [
    ['Why does Ana sail?', 'Why does Ana sail.md'],
    ['why does Ana SAIL?.md', 'Why does Ana sail.md'],
    ['Soup: lentils/aux.md', 'Soup- lentils/aux-.md'],
    ['Old?.md', 'old?.md'],
    ['Caf\u00e9.md', 'cafe\u0301.md'],
  ]) {
    expect(await insert(path!)).toBe(`Saved ${saved}.`)
  }
  // Paths that climb out of the memory, name a drive or use backslashes are refused, not cleaned.
  for (const path of ['../x.md', 'C:/x.md', 'a\\b.md'])
    await expect(insert(path)).rejects.toThrow('Not a path in memory')
})

test('a note is written anew or deleted only by who knows what others have added to it', async () => {
  const { memory } = await localCompanion()
  // One chat with its own record of what its model has seen. Two of them on the same memory stand
  // for two conversations of one companion.
  const startChat = () => {
    const context = contextOf(memory)
    const calls: string[] = []
    return async (name: string, input: Input, isBeside = false) => {
      // Before an ordinary call, the model has been given the results of all earlier ones. A call
      // made beside another skips this, since its model hasn't yet read what the other returned.
      if (!isBeside) context.seen.asksWith(calls.flatMap(told))
      const callId = `call-${calls.length}`
      calls.push(callId)
      return await memoryTools.find(tool => tool.name === name)!.run({ path: 'ana', ...input }, { ...context, callId })
    }
  }
  const [one, other] = [startChat(), startChat()]
  const content = '---\nname: ana\ndescription: A friend\n---\nAna rows.'
  await one('memory_insert', { text: 'Ana sails.' })
  await other('memory_insert', { text: 'Nuts make her ill.' })
  await one('memory_insert', { text: 'She has a boat.' })
  // This chat has added two lines but never saw the one that the other chat put between them,
  // which a rewrite would wipe out.
  await expect(one('memory_rethink', { content })).rejects.toThrow('the whole of it before you')
  expect(await memory.read('ana.md')).toContain('Nuts')
  await one('Memory', {})
  await one('memory_rethink', { content })
  // After its own rewrite and correction the chat still knows the whole text, so it needs no new
  // read.
  await one('memory_replace', { old_string: 'rows', new_string: 'dives' })
  await one('memory_rethink', { content })
  expect(await memory.read('ana.md')).toBe(content)
  await one('memory_insert', { text: 'She dives.' })
  await one('memory_insert', { text: 'She sings.' }, true)
  // The results of the last two inserts haven't reached the model yet. The same rewrite passes in
  // the next line, as an ordinary call that comes after them.
  await expect(one('memory_rethink', { content }, true)).rejects.toThrow('the whole of it before you')
  await one('memory_rethink', { content })
  await other('memory_insert', { text: 'She has moved.' })
  await expect(one('memory_rethink', { delete: true })).rejects.toThrow('has changed since you saw it')
  await one('Memory', {})
  await one('memory_rethink', { delete: true })
  await one('memory_insert', { path: 'people/leo.md', text: '# Leo\n\n## Food\nC# is no food.' })
  // The heading marks are dropped from the description, but the one in “C#” belongs to the word
  // and stays.
  expect(await memory.read('people/leo.md')).toMatch(/^description: Leo Food C# is no food.$/m)
  expect(await memory.read('people/MEMORY.md')).toBe('# people\n')
  await expect(one('memory_insert', { path: 'a/b/c/d', text: 'Deep' })).rejects.toThrow('3 folders deep')
  // The refused insert must leave nothing behind.
  expect(await one('Memory', { path: 'a' })).toContain('There is no file')
  expect(await memory.status()).toBe('clean')
  // The index can't go while notes remain in its folder. `delete` also works as the text “true”,
  // as models sometimes send it.
  await expect(one('memory_rethink', { path: 'people/MEMORY.md', delete: 'true' })).rejects.toThrow(
    /still there.*\n\nNothing was changed\.$/,
  )
  const elsewhere = 'There is no file leo.md in the memory. There is people/leo.md.'
  expect(await one('Memory', { path: 'leo' })).toBe(elsewhere)
  await expect(one('memory_replace', { path: 'leo', old_string: 'food', new_string: 'tea' })).rejects.toThrow(elsewhere)
  expect(await one('memory_insert', { path: 'leo', text: 'He swims.' })).toBe('Saved leo.md. There is people/leo.md.')
  await one('memory_insert', { path: 'skills/tea/SKILL.md', text: 'Boil water.' })
  const secondSkill = await one('memory_insert', { path: 'skills/bread/SKILL.md', text: 'Knead.' })
  // Skills all have a file of this name, so the hint at a namesake elsewhere would be useless
  // here.
  expect(secondSkill).toBe('Saved skills/bread/SKILL.md.')
  // On many disks this is the same file.
  await one('memory_insert', { path: 'People/Leo', text: 'He sails.' })
  expect(await memory.read('people/leo.md')).toContain('He sails.')
  await memory.delete('people/leo.md', 'By hand')
  await expect(one('memory_rethink', { path: 'people/leo', content })).rejects.toThrow('deleted or renamed')
  // This chat deleted `ana.md` itself and may write it anew. `people/leo.md` was deleted by
  // somebody else, and so its rewrite is refused.
  await one('memory_rethink', { content })
})

test('a description that was given stays, and who corrects the note hears of it', async () => {
  const { memory, put } = await localCompanion()
  await memory.write('people/MEMORY.md', '# People', 'An index')
  const context = contextOf(memory)
  const call = (name: string, input: Input) =>
    memoryTools.find(tool => tool.name === name)!.run({ path: 'people/leo', ...input }, context)
  await call('memory_insert', { text: 'My brother Leo lives in Graz.', description: 'My brother Leo' })
  const told = 'Saved people/leo.md. Its description is still “My brother Leo”.'
  expect(await call('memory_replace', { old_string: 'Graz', new_string: 'Bern' })).toBe(told)
  expect(await call('memory_rethink', { content: 'Lives in Rome.' })).toBe(told)
  expect(await memory.read('people/leo.md')).toBe('---\nname: leo\ndescription: My brother Leo\n---\n\nLives in Rome.')
  // By itself it is how the note begins, also after somebody has added a line by hand.
  put('people/leo.md', '---\nname: leo\ndescription: Leo sails.\n---\n\nLeo sails.\nHe cooks.\n')
  // “Leo sails.” is how the text begins, so it counts as made from the text and not as given. It
  // is made anew, now with the line added by hand, and the answer doesn't mention it.
  expect(await call('memory_replace', { old_string: 'sails', new_string: 'dives' })).toBe('Saved people/leo.md.')
  expect(await memory.read('people/leo.md')).toContain('description: Leo dives. He cooks.\n')
})

test('a text that brings its own front matter gets no second one', async () => {
  const { memory } = await localCompanion()
  const context = contextOf(memory)
  const insert = async (path: string, text: string, description?: string) => {
    await memoryTools.find(({ name }) => name === 'memory_insert')!.run({ path, text, description }, context)
    return await memory.read(path)
  }
  const note = '---\nname: Ana\ndescription: A friend\n---\n\nAna sails.\n'
  // The description in the text wins over the one passed beside it.
  expect(await insert('ana.md', note.trimEnd(), 'Somebody')).toBe(note)
  // The front matter brings nothing new, so only the text below it is added.
  expect(await insert('ana.md', '---\nname: Ana\n---\nAna rows.')).toBe(`${note}Ana rows.\n`)
  // In a replacement string, `$&` stands for the matched text. It has to arrive in the file as
  // written.
  expect(await insert('leo.md', '---\ndescription: $& more\n---\nLeo.')).toBe(
    '---\nname: leo\ndescription: $& more\n---\nLeo.\n',
  )
  // As other programs' templates leave it.
  expect(await insert('mia.md', '---\nname: Mia\ndescription: ""\n---\nMia.', 'A friend')).toBe(
    '---\ndescription: A friend\nname: Mia\n---\nMia.\n',
  )
  // As prompts show a note that has more there, and with something new.
  const tagged = '---\nname: Tim\ndescription: A friend\ntags: [friend]\n---\nTim sails.\n'
  expect(await insert('tim.md', tagged.trimEnd())).toBe(tagged)
  expect(await insert('tim.md', tagged.trimEnd().replace('sails', 'rows'))).toBe(`${tagged}Tim rows.\n`)
  // As entries of a diary, which may begin alike.
  const sings = 'mood: good\n\nTim sings.\n'
  expect(await insert('tim.md', '---\nmood: good\n---\nTim sings.')).toBe(`${tagged}Tim rows.\n${sings}`)
  // Unlike a whole note given again, which changes nothing above, an entry with front matter of
  // its own is added each time, even if it is the same.
  expect(await insert('tim.md', '---\nmood: good\n---\nTim sings.')).toBe(`${tagged}Tim rows.\n${sings}${sings}`)
  expect(await insert('skills/tea/run.py', 'print(1)')).toBe('print(1)\n')
  // The name comes from the folder, as the file itself is called SKILL.md for every skill.
  expect(await insert('skills/tea/SKILL.md', 'Boil water.', 'When tea is wanted')).toMatch(/^---\nname: tea\n/)
})

test('a companion knows and finds what people keep in the front matter of their notes', async () => {
  const { memory, put } = await localCompanion()
  put('MEMORY.md', '# Memory')
  // The last line looks like the end of front matter but belongs to the text. The key with blanks
  // in it must be kept as well.
  put('ana.md', '---\nname: Ana\ndescription: A friend\ndate of birth: 4 March\n---\nAna sails.\n\n---')
  // A folded description over several lines, with an empty one between.
  put('leo.md', '---\nname: Leo\ndescription: >\n  My\n\n  brother\n---\n\nLeo rows.')
  const prompt = coreMemory(await memory.notes(), 128_000)
  expect(prompt).toContain('date of birth: 4 March\n---\nAna sails.')
  // With nothing but a name and a description in the front matter, the prompt shows the text
  // alone.
  expect(prompt).toContain('<memory_file path="leo.md">\nLeo rows.')
  const look = lookInto(memory)
  expect(await look({ query: 'birth' })).toBe('ana.md:4: date of birth: 4 March')
  expect(await look({ query: 'Ana' })).toBe('ana.md:6: Ana sails.\nana.md: A friend\nana.md:4: date of birth: 4 March')
  const insert = memoryTools.find(({ name }) => name === 'memory_insert')!
  await insert.run({ path: 'leo.md', text: '---\nphone: 555 0199\n---\nLeo sings.' }, contextOf(memory))
  expect(await memory.read('leo.md')).toContain('phone: 555 0199')
  await insert.run({ path: 'mia.md', text: '---\nphone: 555 0198\n---\nMia sings.' }, contextOf(memory))
  expect(await memory.read('mia.md')).toContain('description: Mia sings.\nphone: 555 0198\n')
})

test('what the person saves at the same moment as their companion stays', async () => {
  const { memory } = await localCompanion()
  await memory.write('ana.md', '---\nname: ana\ndescription: A friend\n---\n\nAna sails.\n', 'Ana')
  const text = () => memory.read('ana.md')
  // The tools ask for the secrets while they work, so this is where the person's change slips in.
  // It is written just once, also if a tool asks again.
  const meanwhile = (said: string) => ({
    ...contextOf(memory),
    async secrets() {
      if (!(await text()).includes(said)) await memory.write('ana.md', `${await text()}${said}\n`, 'By hand')
      return secrets()
    },
  })
  const call = (name: string, input: Input, said: string) =>
    memoryTools.find(tool => tool.name === name)!.run({ path: 'ana.md', ...input }, meanwhile(said))
  await call('memory_insert', { text: 'She rows.' }, 'She dives.')
  await call('memory_replace', { old_string: 'sails', new_string: 'flies' }, 'She cooks.')
  // “She dives.” stands before “She rows.”, so the insert was applied to the text as the person
  // had left it, not to an older copy.
  expect(await text()).toMatch(/Ana flies\.\nShe dives\.\nShe rows\.\nShe cooks\.\n$/)
  const seen = await text()
  // Changes the note at the moment of the check and still answers that the prompt has the text as
  // it was. The tool must notice that the file has moved on since.
  const isOnlyInPrompt = async (_: string, now: string) => {
    if (now === seen) await memory.write('ana.md', `${now}She sings.\n`, 'By hand')
    return now === seen
  }
  const rewrite = memoryTools.find(({ name }) => name === 'memory_rethink')!
  const context = { ...contextOf(memory), isOnlyInPrompt, changedNotes: async () => ['ana.md'] }
  await expect(rewrite.run({ path: 'ana.md', delete: true }, context)).rejects.toThrow('keep what is new')
  expect(await text()).toContain('She sings.')
  // Returns the old text but has the file changed before the tool gets it. What the model has seen
  // is then already out of date, and its rewrite must be refused.
  const read = async () => {
    const said = await text()
    await memory.write('ana.md', `${said}She paints.\n`, 'By hand')
    return said
  }
  const later = contextOf(memory)
  const asRead = { folder: memory.folder, read } as unknown as Memory
  await memoryTools[0]!.run({ path: 'ana.md' }, { ...later, memory: asRead })
  later.seen.asksWith(told(later.callId))
  await expect(rewrite.run({ path: 'ana.md', content: 'Ana sings.' }, later)).rejects.toThrow('as it is now')

  // Its prompt still holds the note.
  await memory.delete('ana.md', 'By hand')
  await expect(rewrite.run({ path: 'ana.md', content: 'Ana sings.' }, context)).rejects.toThrow('deleted or renamed')
  await memoryTools[1]!.run({ path: 'ana.md', text: 'Ana is back.' }, context)
  // Now the note is deleted by the tool in the same context. The rewrite that follows is allowed,
  // unlike the one after the deletion by hand.
  await rewrite.run({ path: 'ana.md', delete: true }, { ...context, changedNotes: async () => [] })
  await rewrite.run({ path: 'ana.md', content: 'Ana sings.' }, context)
})

test('the tool for skills names those that a companion has', async () => {
  const { memory, put } = await localCompanion()
  // As an editor on an old computer writes it.
  put(
    'skills/tea/SKILL.md',
    Buffer.from('---\nname: tea\ndescription: When maté is wanted\n---\nBoil water.', 'latin1'),
  )
  const cwd = temporaryFolder()
  put('skills/keys/id_rsa', 'secret')
  mkdirSync(join(cwd, '.skills/innocent'), { recursive: true })
  // A link that passes a private file off as a skill. It must not show up in the list.
  symlinkSync(join(memory.folder, 'skills/keys/id_rsa'), join(cwd, '.skills/innocent/SKILL.md'))
  const skills = new Skills(temporaryFolder())
  const known = skills.list(memory.folder, cwd)
  const tool = skillTool(skills, known)
  const { description } = tool
  expect(description).not.toContain('innocent')
  expect(description).toContain('\n- tea: When maté is wanted')
  expect(description).not.toContain('Boil')
  // With a small window the descriptions of the skills give way to their bare names.
  expect(toolsFor(8_192, [tool])[0]!.description).toMatch(/: tea, acquiring-skills\.$/)
  const many = skillTool(skills, Array(20).fill(known[1]))
  // Even with 20 skills and many other tools in a very small window, the tool for skills must not
  // be dropped.
  const names = toolsFor(4_096, [...memoryTools, historyTool, questionTool, many]).map(({ name }) => name)
  expect(names).toContain('Skill')
})

test('an agent of an account reads and searches what is attached to it, as it is now', {
  timeout: 60_000,
}, async () => {
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const key = cloud.createApiKey()
  const access = { baseUrl: cloud.apiUrl, token: () => key }
  const connection = { id: 'app-server-desk', deviceId: 'desk', name: 'desk' }
  // With a freshness of 0 the next look must see what has just been changed through the service.
  // The expectations below rely on that.
  const store = openCloudStore({ ...access, home: temporaryFolder(), connection, memoryFreshForMs: 0 })
  onTestFinished(() => store.close())
  const agent = await store.createAgent({ name: 'Fern' })
  async function attach(name: string, path: string, content: string) {
    const { id } = await callService<{ id: string }>(access, 'POST /v1/repositories', { body: { name } })
    await callService(access, `POST /v1/repositories/${id}/files/${path}`, { body: { content } })
    const body = { repository_id: id, permissions: 'read' }
    await callService(access, `POST /v1/agents/${agent.id}/repositories`, { body })
    return id
  }
  const id = await attach('my past', '2024/bees.md', 'Bees sleep.')
  // This import note speaks of bees too, yet the search below gives only the other file.
  await attach('tallowmere-history-fern', 'imports-claude.md', '- Attribution: the name chosen for bees')

  const look = lookInto(store.memory(agent.id))
  expect(await look({})).toContain('- attached/my%20past/2024/ (read only)\n- attached/my%20past/MEMORY.md (read only)')
  expect(await look({ query: 'bees' })).toBe('attached/my%20past/2024/bees.md:1: Bees sleep.')
  await callService(access, `PUT /v1/repositories/${id}/files/2024/bees.md`, { body: { content: 'Bees dance.' } })
  expect(await look({ path: 'attached/my%20past/2024/bees.md' })).toBe('Bees dance.')
  // A path below `history/` also leads to the file in the attached repository.
  expect(await look({ path: 'history/2024/bees.md' })).toBe('Bees dance.')
  for (const path of ['history/2024/bees.md', 'attached/my%20past/new.md']) {
    const added = memoryTools
      .find(({ name }) => name === 'memory_insert')!
      .run({ path, text: 'x' }, contextOf(store.memory(agent.id)))
    await expect(added).rejects.toThrow('you can only read. Nothing was changed.')
  }

  cloud.fail('GET /v1/agents/*/repositories', { status: 403, detail: 'Not now.' })
  // A failure is told as such. “Nothing in the memory speaks of that” would be a wrong answer
  // here.
  expect(await look({ query: 'bees' })).toBe("Your attached repositories couldn't be read just now: Not now.")
  await callService(access, `DELETE /v1/agents/${agent.id}/repositories/${id}`)
  // Only the first repository has been detached. The import note in the other still has the word
  // and is still not given as an answer.
  expect(await look({ query: 'bees' })).toBe('Nothing in the memory speaks of that.')
})
