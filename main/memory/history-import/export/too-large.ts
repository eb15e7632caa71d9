/** Said by the thread that reads an export, and for it when it runs out of memory. */
export const TOO_LARGE_TO_READ =
  'That export is too large for Tallowmere to read (its conversations file is over about 500 MB).'
