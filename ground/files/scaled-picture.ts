/** Four bytes for each pixel: red, green, blue and how opaque it is. */
export interface Pixels {
  width: number
  height: number
  data: Uint8Array
}

/** Each new pixel is the mean of the area that it covers, so that fine detail doesn't flicker away. */
export function scaledPicture({ width, height, data }: Pixels, to: { width: number; height: number }): Pixels {
  const result = new Uint8Array(to.width * to.height * 4)
  const columns = Array.from({ length: to.width }, (_, x) => covered(x, width / to.width, width))
  for (let y = 0; y < to.height; y++) {
    const rows = covered(y, height / to.height, height)
    for (let x = 0; x < to.width; x++) {
      const sum = [0, 0, 0, 0]
      let area = 0
      for (const row of rows) {
        for (const column of columns[x]!) {
          const share = row.share * column.share
          const at = (row.index * width + column.index) * 4
          const opacity = data[at + 3]! * share
          for (let channel = 0; channel < 3; channel++) sum[channel]! += data[at + channel]! * opacity
          sum[3]! += opacity
          area += share
        }
      }
      const at = (y * to.width + x) * 4
      for (let channel = 0; channel < 3; channel++)
        result[at + channel] = sum[3] ? Math.round(sum[channel]! / sum[3]!) : 0
      result[at + 3] = Math.round(sum[3]! / area)
    }
  }
  return { ...to, data: result }
}

/** The old pixels below a new one, each with the share of it that lies there. */
function covered(position: number, step: number, limit: number): { index: number; share: number }[] {
  const start = position * step
  const end = Math.min(start + step, limit)
  const shares: { index: number; share: number }[] = []
  for (let index = Math.floor(start); index < end; index++) {
    shares.push({ index, share: Math.min(index + 1, end) - Math.max(index, start) })
  }
  return shares
}
