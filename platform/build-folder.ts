import { fileURLToPath } from 'node:url'

/** Where the built application lies: in the project, or in a folder that one run of the tests has for itself. */
// From the address: the bundler's configuration, which imports this, is itself bundled and keeps nothing else of a file.
export const buildFolder = process.env.TALLOWMERE_BUILD_FOLDER || fileURLToPath(new URL('..', import.meta.url))
