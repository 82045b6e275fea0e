/** Spreadsheet programs save in UTF-8, in UTF-16, or with the old characters of Windows. */
export function decodeCsv(bytes: Uint8Array): string {
  const [first, second] = bytes;
  if (first === 0xff && second === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  if (first === 0xfe && second === 0xff) return new TextDecoder("utf-16be").decode(bytes);
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder("windows-1252").decode(bytes);
  }
}

interface CsvOptions {
  /** Then a record's place tells its row in a spreadsheet. */
  readonly keepsBlankLines?: boolean;
  /** What parts the cells, when it is known; see `delimiterOf`. */
  readonly delimiter?: string;
}

/**
 * The cells of a CSV text, record by record, untrimmed. Commas, semicolons or tabs part them: the first record tells. Quotes
 * hold text only from the start of a cell on.
 */
export function parseCsvText(text: string, options: CsvOptions = {}): string[][] {
  const csv = text.replace(/^\ufeff/, "");
  const { keepsBlankLines = false, delimiter = delimiterOf(csv) } = options;
  const ends = new RegExp(`["\r\n${delimiter}]`, "g");
  const records: string[][] = [];
  let record: string[] = [];
  let cell = "";

  const endRecord = () => {
    record.push(cell);
    // A blank line is no record.
    if (keepsBlankLines || record.length > 1 || cell) records.push(record);
    record = [];
    cell = "";
  };

  for (let at = 0; at < csv.length; ) {
    ends.lastIndex = at;
    const end = ends.exec(csv)?.index ?? csv.length;
    cell += csv.slice(at, end);
    at = end + 1;
    if (csv[end] === '"' && cell.trim() !== "") {
      cell += '"'; // within a cell it is an inch mark
    } else if (csv[end] === '"') {
      const quoted = readQuoted(csv, at);
      cell += quoted.text;
      at = quoted.end;
    } else if (csv[end] === delimiter) {
      record.push(cell);
      cell = "";
    } else {
      endRecord();
      if (csv.startsWith("\r\n", end)) at++;
    }
  }
  endRecord();
  return records;
}

/** Two quotes are one; a single one ends the quoted part. */
function readQuoted(csv: string, start: number): { readonly text: string; readonly end: number } {
  let text = "";
  for (let at = start; ; ) {
    const quote = csv.indexOf('"', at);
    if (quote < 0) return { text: text + csv.slice(at), end: csv.length };
    text += csv.slice(at, quote);
    if (csv[quote + 1] !== '"') return { text, end: quote + 1 };
    text += '"';
    at = quote + 2;
  }
}

/**
 * Semicolons are the mark of spreadsheets that write decimal commas. Titles above the headings, which have one cell, tell
 * nothing.
 */
export function delimiterOf(csv: string, { hasTitles = false } = {}): string {
  const counts = { ",": 0, ";": 0, "\t": 0 };
  let isQuoted = false;
  let mayQuote = true;
  for (const character of csv) {
    if (character === '"' && mayQuote) isQuoted = !isQuoted;
    if (isQuoted || character === '"') continue;
    mayQuote = ",;\t\r\n".includes(character) || (mayQuote && character === " ");
    const isTold = !hasTitles || Object.values(counts).some((count) => count > 0);
    if ((character === "\r" || character === "\n") && isTold) break;
    if (character === "," || character === ";" || character === "\t") counts[character]++;
  }
  if (counts[";"] > counts[","] && counts[";"] >= counts["\t"]) return ";";
  return counts["\t"] > counts[","] ? "\t" : ",";
}
