/*
 * Turns the codes and numbers in mod data into the words that the settings pages show.
 */
import { dateAndTime } from '../../ui/relative-time.ts'

/** Why a mods folder is where it is. */
export const ruleText: Record<string, string> = {
  LETTA_MODS_DIR: 'set by LETTA_MODS_DIR in the environment Tallowmere was started from',
  LETTA_EXTENSIONS_DIR: 'set by the older LETTA_EXTENSIONS_DIR in the environment Tallowmere was started from',
  default: "the runtime's usual place, inside the Letta folder Tallowmere runs against",
  'legacy-default': 'the older extensions folder, which this runtime still reads',
  'agent-memory': "inside this companion's own memory",
}

/**
 * 1023 gives "1023 B", 1024 gives "1 KB". There is no larger unit, so 5 MB reads "5120 KB".
 */
export const sizeText = (bytes: number) => (bytes < 1024 ? `${bytes} B` : `${Math.round(bytes / 1024)} KB`)

/**
 * Zero or less counts as no known time.
 */
export const whenText = (ms: number) => (ms > 0 ? dateAndTime(ms) : 'unknown')
