import type { SfntReader, TableEntry } from "./sfnt";

const POSTSCRIPT_NAME_ID = 6;
const UNNAMED = "Font";

/** The font's PostScript name, safe to write as a PDF name; "Font" when there is none. */
export function readPostScriptName(reader: SfntReader, table: TableEntry | undefined): string {
  const record = table && nameRecord(reader, table);
  if (!record) return UNNAMED;

  const platform = reader.u16(record);
  const start = table.offset + reader.u16(table.offset + 4) + reader.u16(record + 10);
  const length = reader.u16(record + 8);
  const wide = platform === 0 || platform === 3;
  let name = "";
  for (let at = start; at + (wide ? 2 : 1) <= start + length; at += wide ? 2 : 1) {
    name += String.fromCharCode(wide ? reader.u16(at) : reader.u8(at));
  }
  return name.replace(/[^!-~]|[()<>[\]{}/%#]/g, "") || UNNAMED;
}

/** The offset of the first Windows record of the name, else of the last record of any platform. */
function nameRecord(reader: SfntReader, table: TableEntry): number | undefined {
  let found: number | undefined;
  const count = reader.u16(table.offset + 2);
  for (let i = 0; i < count; i++) {
    const record = table.offset + 6 + 12 * i;
    if (reader.u16(record + 6) !== POSTSCRIPT_NAME_ID) continue;
    found = record;
    if (reader.u16(record) === 3) break;
  }
  return found;
}
