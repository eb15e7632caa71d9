/** A document whose pages have these lines, and on each the same fields and notes. */
export function pdfOf(pages: string[][], annotations = ''): Buffer {
  // The second object is filled in below, once the pages' numbers are known.
  const objects = ['<< /Type /Catalog /Pages 2 0 R >>', '', '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>']
  const kids = pages.map((lines, index) => {
    const content = `BT /F1 12 Tf 14 TL 40 700 Td ${lines.map(line => `(${line}) Tj T*`).join(' ')} ET`
    // Each page takes two numbers, its own and the next for its content: 4 and 5, then 6 and 7.
    const number = 4 + index * 2
    objects.push(
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 -20000 1000 800] /Resources << /Font << /F1 3 0 R >> >> /Contents ${number + 1} 0 R /Annots [${annotations}] >>`,
      `<< /Length ${content.length} >>\nstream\n${content}\nendstream`,
    )
    return `${number} 0 R`
  })
  objects[1] = `<< /Type /Pages /Kids [${kids.join(' ')}] /Count ${pages.length} >>`
  let file = '%PDF-1.4\n'
  const places = objects.map((object, index) => {
    // Counts characters where the format wants bytes, so lines must be plain ASCII.
    const place = file.length
    file += `${index + 1} 0 obj\n${object}\nendobj\n`
    // An entry has to be exactly 20 bytes long, the blank before the line break included.
    return `${String(place).padStart(10, '0')} 00000 n \n`
  })
  const table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${places.join('')}`
  const end = `trailer << /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${file.length}\n%%EOF`
  return Buffer.from(file + table + end)
}
