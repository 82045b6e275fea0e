/** How wide a text is, in points. */
export type TextWidth = (text: string) => number;

export function cutText(text: string, maxLength: number): string {
  return text.length > maxLength ? `${text.slice(0, maxLength - 3)}...` : text;
}

/** Cuts a text until it fits on a line. */
export function fitText(text: string, width: number, widthOf: TextWidth): string {
  return widthOf(text) <= width ? text : `${text.slice(0, fittingLength(text, width - widthOf("..."), widthOf))}...`;
}

/** Breaks a text at its blanks, and words that are too wide wherever they reach the edge. At least one line. */
export function wrapCellText(text: string, width: number, widthOf: TextWidth): string[] {
  const lines: string[] = [];
  let line = "";
  for (const word of text.split(" ")) {
    let rest = word;
    while (rest.length > 1 && widthOf(rest) > width) {
      if (line) lines.push(line);
      line = "";
      const length = fittingLength(rest, width, widthOf);
      lines.push(rest.slice(0, length));
      rest = rest.slice(length);
    }
    const joined = line ? `${line} ${rest}` : rest;
    if (line && widthOf(joined) > width) {
      lines.push(line);
      line = rest;
    } else line = joined;
  }
  return [...lines, line];
}

/** How many of the first characters fit: at least one. */
function fittingLength(text: string, width: number, widthOf: TextWidth): number {
  let length = 1;
  let used = widthOf(text[0]!);
  while (length < text.length) {
    used += widthOf(text[length]!);
    if (used > width) break;
    length++;
  }
  return length;
}

interface ListedInReports {
  readonly id: string;
  readonly page: number;
  readonly created: string;
}

const collator = new Intl.Collator();

/** By page, then by age. */
export function inReportOrder<Row extends ListedInReports>(rows: readonly Row[]): Row[] {
  return rows.toSorted(
    (a, b) => a.page - b.page || collator.compare(a.created, b.created) || collator.compare(a.id, b.id),
  );
}
