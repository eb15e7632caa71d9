import { cutText } from '../cut-text.ts'

export interface PdfText {
  /** Page by page; nothing where the pages are pictures. */
  text: string
  pages: number
  /** The document holds more than the text. */
  cut: boolean
}

/** Fails for a damaged or protected document. */
export async function pdfText(
  bytes: Uint8Array,
  { pages, characters, ms = Infinity }: { pages: number; characters: number; ms?: number },
): Promise<PdfText> {
  const end = performance.now() + ms
  // Large, and seldom needed.
  const { getDocumentProxy } = await import('unpdf')
  const pdf = await getDocumentProxy(new Uint8Array(bytes), { disableFontFace: true, verbosity: 0 })
  try {
    const pieces: string[] = []
    let length = 0
    let read = 0
    while (read < Math.min(pdf.numPages, pages) && length < characters && (read === 0 || performance.now() < end)) {
      const page = await pdf.getPage(++read)
      const { items } = await page.getTextContent()
      const lines = items.map(item => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : ''))
      const text = lines
        .join('')
        .replace(/(?<![ \t])[ \t]+\n/g, '\n')
        .trim()
      if (text === '') continue
      pieces.push(`--- Page ${read} ---\n${text}`)
      length += text.length
    }
    const text = pieces.join('\n\n')
    return {
      text: cutText(text, characters),
      pages: pdf.numPages,
      cut: read < pdf.numPages || text.length > characters,
    }
  } finally {
    await pdf.loadingTask.destroy()
  }
}
