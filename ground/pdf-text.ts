import { cutText } from './cut-text.ts'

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
  { pages, characters }: { pages: number; characters: number },
): Promise<PdfText> {
  // Large, and seldom needed.
  const { getDocumentProxy } = await import('unpdf')
  const pdf = await getDocumentProxy(new Uint8Array(bytes), { disableFontFace: true, verbosity: 0 })
  try {
    const pieces: string[] = []
    let length = 0
    for (let number = 1; number <= Math.min(pdf.numPages, pages) && length < characters; number++) {
      const page = await pdf.getPage(number)
      const { items } = await page.getTextContent()
      const lines = items.map(item => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : ''))
      const text = lines
        .join('')
        .replace(/(?<![ \t])[ \t]+\n/g, '\n')
        .trim()
      if (text === '') continue
      pieces.push(`--- Page ${number} ---\n${text}`)
      length += text.length
    }
    const text = pieces.join('\n\n')
    return {
      text: cutText(text, characters),
      pages: pdf.numPages,
      cut: pdf.numPages > pages || text.length > characters,
    }
  } finally {
    await pdf.loadingTask.destroy()
  }
}
