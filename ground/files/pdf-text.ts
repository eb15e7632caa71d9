import { cutText } from '../cut-text.ts'

export interface PdfText {
  /** Page by page; nothing where all of them are pictures. */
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
      if (text === '') {
        pieces.push(`--- Page ${read} ---\n(No text: this page may be scanned, or empty.)`)
        continue
      }
      const added = (await page.getAnnotations()).flatMap(addedText)
      const whole = added.length > 0 ? `${text}\n\n(Filled in or noted on this page:)\n${added.join('\n')}` : text
      pieces.push(`--- Page ${read} ---\n${whole}`)
      length += whole.length
    }
    const text = length > 0 ? pieces.join('\n\n') : ''
    return {
      text: cutText(text, characters),
      pages: pdf.numPages,
      cut: read < pdf.numPages || text.length > characters,
    }
  } finally {
    await pdf.loadingTask.destroy()
  }
}

interface Annotation {
  subtype: string
  hidden?: boolean
  password?: boolean
  fieldName?: string
  alternativeText?: string
  fieldValue?: string | string[] | null
  checkBox?: boolean
  exportValue?: string
  radioButton?: boolean
  buttonValue?: string
  contentsObj?: { str: string }
}

/** What people fill into a form, or write onto a page, isn't part of the page's own text. */
function addedText(one: Annotation): string[] {
  if (one.subtype !== 'Widget') {
    // A popup repeats the note that it belongs to.
    const note = ['Link', 'Popup'].includes(one.subtype) ? '' : (one.contentsObj?.str.trim() ?? '')
    return note ? [note] : []
  }
  const value = [one.fieldValue ?? ''].flat().join(', ').trim()
  const isOff = (one.checkBox && value !== one.exportValue) || (one.radioButton && value !== one.buttonValue)
  if (!value || isOff || one.hidden || one.password) return []
  return [`${one.alternativeText || one.fieldName}: ${one.checkBox ? 'ticked' : value}`]
}
