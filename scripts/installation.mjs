// How the packages get installed. It runs under the person's own Node, before there is one that reads TypeScript.
import { win32 } from 'node:path'

/** With this status `build-in-use.ts` says that the application runs from here. */
export const IN_USE = 3

/**
 * Once the packages are there, npm starts the project's commands with the Node among them. Windows lets nobody delete a
 * program that runs, and `npm ci` begins by deleting everything.
 *
 * @param {{ platform: string, execPath: string, version: string }} node the one that runs now
 * @param {string} root the project's folder
 * @param {string} wanted the project's version of Node
 * @returns {{ command: string } | { advice: string }}
 */
export function installation({ platform, execPath, version }, root, wanted) {
  const isInside = !/^(\.\.|[a-z]:|\\)/i.test(win32.relative(win32.join(root, 'node_modules'), execPath))
  if (platform !== 'win32' || !isInside) return { command: 'npm ci --loglevel=error' }
  if (version === `v${wanted}`) return { command: 'npm install --no-save --loglevel=error' }
  return { advice: 'Tallowmere has a new Node, and the old one can’t replace itself. Run npm ci, then this again.' }
}
