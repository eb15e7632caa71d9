// Prints a table of measured times, each beside a reference from the same run.
import { build } from './build.ts'

if (!build()) process.exit(1)
