/*
 * Pins down where a path or address in free text begins and ends, which file counts as the saved
 * one, and that long results stay quick to read.
 */
import { expect, test } from 'vitest'
import { findAudio, savedAudio } from './found-audio.ts'

// A colon ends a path and can't stand right before a new one, so "/z.mp3" after "y.mp3:" is not
// found. Of seven files the first six are kept.
test.each([
  ['', []],
  ['Heard data:audio/mpeg;base64,SUQz+/= there.', ['data:audio/mpeg;base64,SUQz+/=']],
  [
    '(https://a.example/song.mp3), https://a.example/b.OGG?x=1 too.',
    ['https://a.example/song.mp3', 'https://a.example/b.OGG?x=1'],
  ],
  ['see ./voice.mp3, ~/voice.mp3 or word/voice.mp3', []],
  ['C:\\Users\\me\\voice.mp3 and /home/me/voice note.mp3', ['C:\\Users\\me\\voice.mp3', '/home/me/voice note.mp3']],
  ['"/a/b, c: d /e.mp3" and /a/x.wav', ['/a/b, c: d /e.mp3', '/a/x.wav']],
  ["'/a/same.mp3' is /a/same.mp3", ['/a/same.mp3']],
  [`"/a/l'été.mp3", '/b.mp3' and /c/d'Ana.mp3`, ["/a/l'été.mp3", '/b.mp3', "/c/d'Ana.mp3"]],
  ['c:/a b.mp3 -/x y.mp3:/z.mp3', ['c:/a b.mp3', '/x y.mp3']],
  ['/a/notes.mp3x and //host/a.mp3', []],
  [[1, 2, 3, 4, 5, 6, 7].map(n => `/a/${n}.mp3`).join('\n'), [1, 2, 3, 4, 5, 6].map(n => `/a/${n}.mp3`)],
])('%j holds %j', (text, found) => {
  expect(findAudio(text).map(({ value }) => value)).toEqual(found)
})

// Once a text says "saved to", only a path right behind those words counts, even if another is the
// sole file. Without them, a file counts only when it is alone.
test.each([
  ['Audio saved as: /tmp/a.mp3 and /tmp/b.mp3', '/tmp/a.mp3'],
  ['Output saved to nothing. /tmp/a.mp3', undefined],
  ['Saved a file. File saved to:/tmp/a b.mp3', '/tmp/a b.mp3'],
  ['File saved at "/tmp/a, b.mp3"', '/tmp/a, b.mp3'],
  ['/tmp/a.mp3 /tmp/b.mp3', undefined],
  ['Here: /tmp/a.mp3', '/tmp/a.mp3'],
])('of %j the saved file is %j', (text, path) => {
  expect(savedAudio(text)).toBe(path)
})

test.each(['-/', '-/a b', 'http://a', '/a', '/a.mp3"', 'file saved to /a'])(
  'a long result with %j over and over is read quickly',
  unit => {
    // Processor time in microseconds, so the limit is one second however busy the machine is. The
    // ".mp3" at the end gets the text past the early return.
    const began = process.cpuUsage()
    const text = `${unit.repeat(400_000 / unit.length)} .mp3`
    findAudio(text)
    savedAudio(text)
    expect(process.cpuUsage(began).user).toBeLessThan(1_000_000)
  },
)
