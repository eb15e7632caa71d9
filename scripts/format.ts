// Puts everything, or the files and folders given, into the project's format, and mends what the linter can by itself.
import { runPackage } from './steps.ts'

const places = process.argv.slice(2)
process.exit(runPackage('@biomejs/biome/bin/biome', ['check', '--write', ...places]) ? 0 : 1)
