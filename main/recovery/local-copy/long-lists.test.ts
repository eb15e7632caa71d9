/*
 * Compares the joined parts with one JSON.stringify for no record, one, a full part of 2000, and
 * one past two parts.
 */
import { expect, test } from 'vitest'
import { indentedList } from './long-lists.ts'

test.for([0, 1, 2000, 4001])('a list of %i records, written in parts, is the text of the whole', length => {
  const records = Array.from({ length }, (_, id) => ({ id }))
  expect([...indentedList(records)].join('')).toBe(JSON.stringify(records, null, 2))
})
