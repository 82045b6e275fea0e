import { type Refusal, refuse } from "@app/model/refusal";
import { messageOf } from "@quorvel/core/messageOf";
import { decodeCsv, delimiterOf, parseCsvText } from "../../csvText";
import { guessTakeoffColumns, type TakeoffFile } from "../report/takeoffColumns";
import { isXmlSpreadsheet2003, ReportError, readXlsxWorkbook, readXmlSpreadsheet } from "../report/workbooks";

const MAX_BYTES = 20 * 1024 * 1024;
/** Spreadsheet programs write out all the empty rows of a sheet in this form, a million of them. */
const MAX_XML_BYTES = 64 * 1024 * 1024;
/** In characters: where headings tell what parts the cells of a CSV. */
const HEAD = 20_000;
const XML_FILES = /\.xml$/i;
const UNREAD_FILES = /\.(ost|osp|psx|xls|ods)$/i;

/** The rows of a report that a take-off program exported. */
export async function readReport(file: File): Promise<{ readonly ok: true; readonly file: TakeoffFile } | Refusal> {
  const { name } = file;
  if (file.size > (XML_FILES.test(name) ? MAX_XML_BYTES : MAX_BYTES))
    return refuse("That file is too large to be a takeoff export.");
  if (UNREAD_FILES.test(name)) {
    return refuse(
      `${name} is not read. Read are CSV, Excel (.xlsx) and XML Spreadsheet 2003 (.xml): in PlanSwift use Reports > Export, in On-Screen Takeoff use File > Export > To Takeoff File. The programs' own project files and the old .xls form are never opened (save the sheet as .xlsx or CSV).`,
    );
  }
  try {
    const read = readRows(name, new Uint8Array(await file.arrayBuffer()));
    return read.rows.length > 0 ? { ok: true, file: read } : refuse("That file has no rows.");
  } catch (error) {
    if (error instanceof ReportError) return refuse(error.message);
    const reason = messageOf(error);
    return refuse(`${name} could not be read: ${reason}`);
  }
}

function readRows(name: string, bytes: Uint8Array): TakeoffFile {
  if (/\.xlsx$/i.test(name)) return guessTakeoffColumns(readXlsxWorkbook(bytes));
  const text = decodeCsv(bytes);
  if (XML_FILES.test(name)) {
    if (isXmlSpreadsheet2003(text)) return guessTakeoffColumns(readXmlSpreadsheet(text));
    throw new ReportError(
      `${name} is not read: its elements are not published by PlanSwift or On-Screen Takeoff. Only Excel's XML Spreadsheet 2003 form is read. Open the report in Excel and save it as .xlsx or CSV.`,
    );
  }
  if (text.includes("\0")) throw new ReportError("That looks like a binary file, not a CSV.");
  const head = text.slice(0, HEAD);
  const delimiter =
    [",", ";", "\t"].find((one) => guessTakeoffColumns(parseCsvText(head, { delimiter: one })).header) ??
    delimiterOf(text, { hasTitles: true });
  return {
    ...guessTakeoffColumns(parseCsvText(text, { delimiter, keepsBlankLines: true })),
    hasSemicolons: delimiter === ";",
  };
}
