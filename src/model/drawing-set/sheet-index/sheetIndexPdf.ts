import { PDFDocument, savePdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import type { SheetIndexRow } from "./sheetIndex";

/** A4, landscape. */
const PAGE_SIZE: [number, number] = [842, 595];
const ROWS_PER_PAGE = 36;
const ROW_HEIGHT = 14;
const FIRST_ROW_Y = 513;
const CELL_SIZE = 8.5;

const COLUMNS: readonly { head: string; x: number; width: number; cell: (row: SheetIndexRow) => string }[] = [
  { head: "Sheet", x: 36, width: 70, cell: (row) => row.number },
  { head: "Title", x: 110, width: 250, cell: (row) => row.title },
  { head: "Discipline", x: 364, width: 110, cell: (row) => row.discipline },
  { head: "File", x: 478, width: 190, cell: (row) => row.file },
  { head: "In file", x: 672, width: 40, cell: (row) => String(row.pageInFile) },
  { head: "Original", x: 716, width: 50, cell: (row) => String(row.pageInOriginal) },
  { head: "Rev", x: 770, width: 40, cell: (row) => row.revision },
];

type Font = Awaited<ReturnType<PDFDocument["embedFont"]>>;

/** The index as pages to print or to put in front of a drawing. */
export async function sheetIndexPdf(rows: readonly SheetIndexRow[], drawingName: string): Promise<Uint8Array> {
  const document = await PDFDocument.create({ updateMetadata: false });
  const regular = await document.embedFont("Helvetica");
  const bold = await document.embedFont("Helvetica-Bold");
  const pageCount = Math.max(1, Math.ceil(rows.length / ROWS_PER_PAGE));
  const heading = fitText(`Sheet index - ${drawingName}`, regular, 14, 700);

  for (let index = 0; index < pageCount; index++) {
    const page = document.addPage(PAGE_SIZE);
    const fontNames = new Map([regular, bold].map((font) => [font, page.node.newFontDictionary("F", font.ref)]));
    const write = (text: string, x: number, y: number, font: Font, size: number, grey = 0) =>
      `BT ${grey} ${grey} ${grey} rg ${fontNames.get(font)} ${size} Tf ${x} ${y} Td ${font.encodeText(text)} Tj ET`;
    const shown = rows.slice(index * ROWS_PER_PAGE, (index + 1) * ROWS_PER_PAGE);
    const content = [
      write(heading, 36, 555, bold, 14, 0.1),
      write(`Page ${index + 1} of ${pageCount}`, 732, 555, regular, 9, 0.3),
      ...COLUMNS.map(({ head, x }) => write(head, x, 531, bold, 9)),
      "0.4 0.4 0.4 RG 0.5 w 36 527 m 810 527 l S",
      ...shown.flatMap((row, line) =>
        COLUMNS.map(({ x, width, cell }) => {
          const text = fitText(cell(row), regular, CELL_SIZE, width);
          return write(text, x, FIRST_ROW_Y - line * ROW_HEIGHT, regular, CELL_SIZE);
        }),
      ),
    ];
    page.node.addContentStream(document.context.register(document.context.flateStream(content.join("\n"))));
  }
  return savePdfAsIs(document);
}

/** The text in the characters that the font has, cut until it fits. */
function fitText(text: string, font: Font, size: number, width: number): string {
  let fitted = text.replace(/[^\u0020-\u007e\u00a0-\u00ff]/g, "?");
  while (fitted.length > 1 && font.widthOfTextAtSize(fitted, size) > width) fitted = `${fitted.slice(0, -2)}~`;
  return fitted;
}
