const OBJECTS = [
  '<< /Type /Catalog /Pages 2 0 R >>',
  '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
  `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 420 300] /Contents 4 0 R /Annots [6 0 R 7 0 R]
/Resources << /Font << /F1 5 0 R >> >> >>`,
  stream('BT /F1 14 Tf 40 240 Td (Who paid for the cogs?) Tj 0 -30 Td (I follow one ship to its last storm.) Tj ET'),
  '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
  `<< /Type /Annot /Subtype /Highlight /Rect [38 232 200 256] /QuadPoints [38 256 200 256 38 232 200 232]
/C [1 0.85 0.3] /Contents (A question that carries the essay.) /T (Ada Okafor) /AP << /N 8 0 R >> >>`,
  '<< /Type /Annot /Subtype /Text /Rect [300 205 320 225] /C [0.8 0.2 0.2] /Contents (Which storm?) /T (Ada Okafor) >>',
  stream(
    '/G gs 1 0.85 0.3 rg 0 0 162 24 re f',
    '/Type /XObject /Subtype /Form /BBox [0 0 162 24] /Resources << /ExtGState << /G << /BM /Multiply >> >> >>',
  ),
];

function stream(content: string, more = ''): string {
  return `<< ${more} /Length ${content.length} >>\nstream\n${content}\nendstream`;
}

/** A page that was handed in, with a highlight and a note of its teacher. */
export function annotatedPdf(): Buffer {
  let file = '%PDF-1.7\n';
  const offsets = OBJECTS.map((object, index) => {
    const offset = file.length;
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;

    return `${String(offset).padStart(10, '0')} 00000 n \n`;
  });
  const size = OBJECTS.length + 1;

  return Buffer.from(
    `${file}xref\n0 ${size}\n0000000000 65535 f \n${offsets.join('')}trailer\n<< /Size ${size} /Root 1 0 R >>\nstartxref\n${file.length}\n%%EOF\n`,
  );
}
