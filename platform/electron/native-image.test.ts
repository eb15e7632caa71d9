/*
 * Writes small pictures with known columns to temporary files and reads them back through
 * `nativeImage`. One goes the whole way of reading, cutting, shrinking and writing, and is
 * compared by its exact bytes; the others show which files are decoded and which give an empty
 * picture.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { encode } from 'jpeg-js'
import { PNG } from 'pngjs'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../temporary-folder.fixture.ts'
import { nativeImage } from './native-image.ts'

const RED = [255, 0, 0, 255]
const BLUE = [0, 0, 255, 255]
/**
 * Green but fully transparent: any green in a result means that an unseen pixel was mixed in.
 */
const CLEAR = [0, 255, 0, 0]

/** A picture of columns, each with one colour. */
function columns(height: number, ...colours: number[][]) {
  const data = Buffer.from(Array.from({ length: height }, () => colours.flat()).flat())
  return { width: colours.length, height, data }
}

function save(name: string, content: Buffer): string {
  const path = join(temporaryFolder(), name)
  writeFileSync(path, content)
  return path
}

test('a picture is read, cut, made smaller and written', () => {
  const { width, height, data } = columns(4, RED, RED, BLUE, CLEAR, BLUE, BLUE)
  const path = save('a.png', PNG.sync.write(Object.assign(new PNG({ width, height }), { data })))
  const image = nativeImage.createFromPath(path)
  expect(image.getSize()).toEqual({ width: 6, height: 4 })
  // The cut leaves red, blue, clear, blue. Halving joins them in pairs: red and blue give an
  // opaque purple, clear and blue give pure blue at half the opacity.
  const small = image.crop({ x: 1, y: 0, width: 4, height: 4 }).resize({ width: 2, height: 2, quality: 'best' })
  const written = PNG.sync.read(small.toPNG())
  // What can't be seen lends no colour.
  expect([written.width, written.height, [...written.data.subarray(0, 8)]]).toEqual([
    2,
    2,
    [128, 0, 128, 255, 0, 0, 255, 128],
  ])
})

test('a JPEG file is read too, and anything else is an empty picture', () => {
  const photo = nativeImage.createFromPath(save('a.jpg', encode(columns(8, ...Array(16).fill(RED)), 90).data))
  // Only the size is compared, since JPEG doesn't keep colours exactly.
  expect(photo.getSize()).toEqual({ width: 16, height: 8 })
  // An unknown first byte, a PNG's first byte with nonsense after it, and a path that can't be
  // read.
  for (const path of [
    save('a.webp', Buffer.from('RIFF....WEBP')),
    save('b.png', Buffer.from([0x89, 1, 2])),
    '/nowhere.png',
  ]) {
    expect(nativeImage.createFromPath(path).isEmpty(), path).toBe(true)
  }
})
