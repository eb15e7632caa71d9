/**
 * Words byte counts in steps of 1024, so that 1536 reads "2 KB" and 1572864 "1.5 MB".
 */
const KB = 1024
const MB = KB * KB
const GB = KB * MB

/** Up to megabytes. */
export function smallBytes(size: number): string {
  if (size < KB) return `${size} B`
  return size < MB ? `${Math.round(size / KB)} KB` : `${(size / MB).toFixed(1)} MB`
}

export const bytes = (size: number) => (size < GB ? smallBytes(size) : `${(size / GB).toFixed(2)} GB`)
