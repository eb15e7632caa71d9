/*
 * Checks how a slash line is read, which commands a draft is offered, and how a command's result
 * is put into words. The functions are called directly with plain values, so no store or bridge
 * takes part.
 */
import { expect, test } from 'vitest'
import { findCommand, readSlash, resultNotice, suggestCommands, withModCommands } from './slash-commands.ts'

const mod = (id: string, description = '') => ({ id, description, argument: null })

// A name must follow the slash at once and end at a space or the end of the line, so '/usr/bin' is
// a message. Arguments may span lines.
test.each([
  ['  /Compact  ', { name: 'compact', args: '' }],
  ['/remember  two\nlines ', { name: 'remember', args: 'two\nlines' }],
  ['/', undefined],
  ['/ new', undefined],
  ['/usr/bin is a folder', undefined],
  ['not /new', undefined],
])('%j is read as a command or as a message', (line, read) => {
  expect(readSlash(line)).toEqual(read)
})

test('mods add commands and replace none', () => {
  // 'new' is dropped because a built-in has that name. Eight built-ins come first, so the mods'
  // commands begin at index 8.
  const commands = withModCommands([mod('new'), mod('reflect'), mod('review', 'Look again')])
  expect(commands.slice(8)).toEqual([
    { name: 'reflect', description: 'A command from a mod', mod: true },
    { name: 'review', description: 'Look again', mod: true },
  ])
  expect(findCommand('new', commands)?.mod).toBeUndefined()
  // findCommand reads 'reflect' as 'dream', whatever the mods bring.
  expect(findCommand('reflect', commands)?.name).toBe('dream')
  const offered = (draft: string) => suggestCommands(draft, commands).map(({ name }) => name)
  expect(offered('/RE')).toEqual(['remember', 'recompile', 'reload', 'reflect', 'review'])
  expect(offered('/')).toHaveLength(10)
  // A space after the name, one before the slash, or no slash at all ends the offers.
  expect([offered('/re '), offered(' /re'), offered('re'), offered('')]).toEqual([[], [], [], []])
})

// Output is cut only above 600 characters. An uncertain result is told as such even for a mod, as
// that case is left out of the mod's own wording.
test.each([
  [false, { output: 'Done.' }, 'Done.'],
  [false, { output: 'x'.repeat(600) }, 'x'.repeat(600)],
  [false, { output: 'x'.repeat(601) }, `${'x'.repeat(600)}…`],
  [false, {}, undefined],
  [false, { startedTurn: true, output: 'Running /do...' }, undefined],
  [false, { success: false }, "/do didn't succeed, and said nothing about why."],
  [false, { uncertain: true }, "/do may still be running. Anything you've queued is being held."],
  [false, { startedTurn: true, turnFinished: false, output: 'Begun.' }, "Begun. Anything you've queued is being held."],
  [true, { uncertain: true, output: 'Lost it.' }, "Lost it. Anything you've queued is being held."],
  [true, { startedTurn: true }, '/do asked your companion, and the reply has finished.'],
  [
    true,
    { startedTurn: true, turnFinished: false },
    "/do started a reply that is taking a long time. Tallowmere has stopped following it — reopen the chat to see where it got to. Anything you've queued is being held.",
  ],
])('a result is told in words (of a mod: %s, %j)', (isMod, change, told) => {
  // Each case names only what differs from a finished success without output, which by itself
  // gives no notice.
  const result = { output: '', success: true, startedTurn: false, turnFinished: true, uncertain: false, ...change }
  expect(resultNotice('do', result, isMod)).toBe(told)
})
