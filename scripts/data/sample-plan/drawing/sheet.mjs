/*
 * Lays out an A1 sheet and hands back its canvas for the drawings. In the right column, notes and
 * key stack downwards from the top while the title block and the issues stand at the bottom; the
 * sheet's own `column` callback fills the gap between them. The blocks pass on heights: each of
 * the stacked ones returns the y at which its neighbour begins. Coordinates are millimetres from
 * the lower left corner with y upwards, and the y of a text is its baseline.
 */
import { ACCENT, Canvas, INK, PAPER, PENS } from "./canvas.mjs";
import { line, lines, rectangle, ring, segment } from "./geometry.mjs";

/** A1 across, in millimetres, with a binding margin. The right column holds notes, key, issues and title. */
export const SHEET = { width: 841, height: 594 };
export const FRAME = { left: 20, bottom: 10, right: 831, top: 584 };
/**
 * The x at which the right column begins; it is 158 wide, up to the frame.
 */
export const COLUMN = 673;
/** Where the drawings stand. */
export const FIELD = { ...FRAME, right: COLUMN };

const STATUS = "Sample drawing – not for construction";

/**
 * Texts keep 6 mm clear of the column's edges, which leaves 146 for them.
 */
const LEFT = COLUMN + 6;
const RIGHT = FRAME.right - 6;
const WIDTH = RIGHT - LEFT;
const LABEL = { size: 1.6, colour: "#6a7177" };

/**
 * Fills each row with as many words as fit. A word wider than the row stands alone and sticks out,
 * and an empty text gives one empty row. Only plain spaces break, so a no-break space holds its
 * words together.
 */
export function wrapped(canvas, text, width, size, face) {
  const rows = [""];
  for (const word of text.split(" ")) {
    const longer = rows.at(-1) ? `${rows.at(-1)} ${word}` : word;
    if (rows.at(-1) && canvas.textWidth(longer, size, face) > width) rows.push(word);
    else rows[rows.length - 1] = longer;
  }
  return rows;
}

/**
 * Runs over the whole column, past the inset of the texts.
 */
export const rule = (canvas, y, pen = PENS.fine) =>
  canvas.stroke(
    line([
      [COLUMN, y],
      [FRAME.right, y],
    ]),
    pen,
  );

export const heading = (canvas, text, y) => canvas.text(text, [LEFT, y], { size: 2.8, face: "semibold" });

/** Where each column begins, and where the last one ends. */
function columnEnds(start, widths) {
  // Gives one number more than there are widths: 10 with [20, 30] becomes [10, 30, 60].
  const ends = [start];
  for (const width of widths) ends.push(ends.at(-1) + width);
  return ends;
}

/** A table with its upper left corner at a point; the widths are those of its columns. */
export function table(canvas, { at: [x, y], title, widths, heads, rows, height = 5.1, size = 1.8 }) {
  // The title takes the 6 mm below `y`, and the heads count as a row. With y = 500 and three rows
  // of 5.1, the grid runs from 494 down to 473.6, and that lower end is returned for whatever
  // follows.
  const ends = columnEnds(x, widths);
  const right = ends.at(-1);
  const top = y - 6;
  const bottom = top - height * (rows.length + 1);
  canvas.text(title, [x, y - 2.6], { size: 2.8, face: "semibold" });
  // Comes before the texts, which it would otherwise cover.
  canvas.fill(rectangle(x, top - height, right, top), "#eceeef");
  const write = (texts, row, face) =>
    texts.forEach((text, index) => {
      // `size` is the height of the capitals, so going half of it below the middle of the row
      // centres them.
      canvas.text(text, [ends[index] + 1.3, top - height * (row + 0.5) - size / 2], { size, face });
    });
  write(heads, 0, "semibold");
  for (const [index, row] of rows.entries()) write(row, index + 1, "regular");
  // One line below the heads and one below each row but the last, whose lower edge belongs to the
  // frame.
  const inner = rows.map((_, index) => top - height * (index + 1));
  canvas.stroke(
    lines(
      inner.map((level) => [
        [x, level],
        [right, level],
      ]),
    ),
    PENS.faint,
  );
  // The outer ends are left to the frame. A table of one column gives an empty shape, which the
  // canvas skips.
  canvas.stroke(
    lines(
      ends.slice(1, -1).map((end) => [
        [end, top],
        [end, bottom],
      ]),
    ),
    PENS.faint,
  );
  canvas.stroke(rectangle(x, bottom, right, top), PENS.edge);
  return bottom;
}

/**
 * Goes down row by row and returns where the key begins. A note of two rows takes 2 × 4.4 + 1.8 =
 * 10.6 mm. The number shares the baseline of the first row, and the text is indented by 8, hence
 * the narrower width for wrapping.
 */
function notesBlock(canvas, notes, top) {
  heading(canvas, "Notes", top - 8);
  let y = top - 16;
  notes.forEach((note, index) => {
    canvas.text(String(index + 1), [LEFT, y], { size: 2.3, face: "semibold" });
    for (const row of wrapped(canvas, note, WIDTH - 8, 2.3)) {
      canvas.text(row, [LEFT + 8, y], { size: 2.3 });
      y -= 4.4;
    }
    y -= 1.8;
  });
  return y - 2;
}

/** Samples of what the drawing uses, each drawn into a small box, in two columns. */
function keyBlock(canvas, key, top) {
  rule(canvas, top);
  heading(canvas, "Key", top - 8);
  // The left column fills first and takes the odd one: of five samples, three stand left and two
  // right.
  const rows = Math.ceil(key.length / 2);
  key.forEach(({ text, draw }, index) => {
    const x = LEFT + (index < rows ? 0 : WIDTH / 2 + 2);
    const y = top - 20 - (index % rows) * 10;
    draw(canvas, [x, y, x + 15, y + 6.4]);
    // Here `rows` is the list of wrapped rows and hides the count above. A single row is centred
    // on the box, 6.4 / 2 - 2.2 / 2 = 2.1 above its foot; two rows start higher.
    wrapped(canvas, text, WIDTH / 2 - 20, 2.2).forEach((row, line, rows) => {
      canvas.text(row, [x + 18, y + (rows.length > 1 ? 3.8 : 2.1) - line * 3.9], { size: 2.2 });
    });
  });
  return top - 16 - rows * 10;
}

/**
 * Builds upwards from `bottom`, so the last revision stands on top, just below the heads. Two
 * revisions from 108 put the heads at 118.8, and 124.2 is returned as the lower limit of the free
 * space.
 */
function revisionBlock(canvas, revisions, bottom) {
  const height = 5.4;
  revisions.forEach(([mark, date, text, by], index) => {
    const y = bottom + height * index + 1.8;
    canvas.text(mark, [LEFT, y], { size: 1.9, face: "semibold" });
    canvas.text(date, [LEFT + 14, y], { size: 1.9 });
    canvas.text(text, [LEFT + 38, y], { size: 1.9 });
    canvas.text(by, [RIGHT, y], { size: 1.9, align: 1 });
    rule(canvas, bottom + height * (index + 1), PENS.faint);
  });
  const top = bottom + height * revisions.length;
  for (const [text, x, align] of [
    ["Rev.", LEFT, 0],
    ["Date", LEFT + 14, 0],
    ["Issue", LEFT + 38, 0],
    ["By", RIGHT, 1],
  ]) {
    canvas.text(text, [x, top + 1.7], { ...LABEL, align });
  }
  rule(canvas, top + height);
  return top + height;
}

/** The practice's sign: the saw-tooth roof of its first building. */
function practice(canvas, y) {
  // A tooth is as wide as the step to the next, so the three stand without gaps.
  const tooth = (x) =>
    ring([
      [x, y],
      [x, y + 9],
      [x + 7.5, y],
    ]);
  canvas.fill([...tooth(LEFT), ...tooth(LEFT + 7.5)], INK);
  canvas.fill(tooth(LEFT + 15), ACCENT);
  canvas.text("Orme Lindholt Architects", [LEFT + 28, y + 5.4], { size: 3.1, face: "semibold" });
  canvas.text("Ropewalk 14, Saltmere   ·   studio@ormelindholt.example", [LEFT + 28, y + 0.4], { size: 1.8 });
}

/**
 * Draws a row of labelled values across the column. The third entry of each is its share of the
 * width, and the shares should add up to 1 for the row to end at the frame. The rule on top is
 * drawn here, the one at the foot by the caller.
 */
function fields(canvas, y, height, list) {
  const widths = list.map(([, , share]) => share * (FRAME.right - COLUMN));
  const ends = columnEnds(COLUMN, widths);
  ends.slice(0, -1).forEach((left, index) => {
    const [label, value] = list[index];
    // The first field lines up with the other texts of the column and needs no divider, as the
    // column's edge is there already.
    const inset = index ? 3 : LEFT - COLUMN;
    canvas.text(label, [left + inset, y + height - 3.6], LABEL);
    canvas.text(value, [left + inset, y + 2.6], { size: 2.3, face: "medium" });
    if (index)
      canvas.stroke(
        line([
          [left, y],
          [left, y + height],
        ]),
        PENS.faint,
      );
  });
  rule(canvas, y + height, PENS.faint);
}

/**
 * Heights count from the foot of the frame up to 98, where openSheet lets the issues begin, so
 * both places must change together.
 */
function titleBlock(canvas, { number, title, revisions, scales }) {
  const bottom = FRAME.bottom;
  // The last revision is the current one and supplies the date and the mark. An empty list would
  // throw here.
  const [revision, date] = revisions.at(-1);
  rule(canvas, bottom + 98, PENS.outline);
  practice(canvas, bottom + 83);
  rule(canvas, bottom + 77, PENS.faint);
  canvas.text("Client", [LEFT, bottom + 72.6], LABEL);
  canvas.text("Saltmere Town Council", [LEFT, bottom + 68.2], { size: 2.3 });
  canvas.text("Project", [LEFT, bottom + 62.6], LABEL);
  canvas.text("Ferry Lane Library", [LEFT, bottom + 57], { size: 3.1, face: "semibold" });
  canvas.text("Project no.", [LEFT + 100, bottom + 72.6], LABEL);
  canvas.text("2417", [LEFT + 100, bottom + 68.2], { size: 2.3 });
  rule(canvas, bottom + 53, PENS.faint);
  fields(canvas, bottom + 41, 12, [
    ["Scale at A1", scales, 0.34],
    ["Date", date, 0.24],
    ["Drawn", "ML", 0.14],
    ["Checked", "IO", 0.14],
    ["Size", "A1", 0.14],
  ]);
  rule(canvas, bottom + 41, PENS.faint);
  canvas.text(STATUS, [RIGHT, bottom + 35.2], { size: 1.7, align: 1, colour: ACCENT, face: "medium" });
  canvas.text("Sheet", [LEFT, bottom + 35.2], LABEL);
  canvas.text(number, [LEFT, bottom + 18], { size: 12, face: "semibold" });
  canvas.text(`Rev ${revision}`, [RIGHT, bottom + 18], { size: 4.5, align: 1, face: "light" });
  canvas.text(title, [LEFT, bottom + 6.5], { size: 4.6, face: "medium" });
}

/**
 * A sheet with its frame, notes, key and title; the drawings follow on its canvas. `column` draws what else the right
 * column holds, from the end of the key down to the issues, and gives its views with a scale of their own.
 */
export function openSheet(faces, sheet) {
  const canvas = new Canvas(faces);
  canvas.layer("Sheet");
  canvas.stroke(rectangle(FRAME.left, FRAME.bottom, FRAME.right, FRAME.top), { width: 0.7, colour: INK });
  canvas.stroke(line(segment(COLUMN, FRAME.bottom, COLUMN, FRAME.top)), PENS.outline);
  // The order matters: the key needs the end of the notes, and `column` needs the limits that key
  // and issues leave.
  const afterNotes = notesBlock(canvas, sheet.notes, FRAME.top);
  const top = keyBlock(canvas, sheet.key, afterNotes);
  const bottom = revisionBlock(canvas, sheet.revisions, FRAME.bottom + 98);
  const columnViews = sheet.column(canvas, { left: LEFT, right: RIGHT, top, bottom });
  // The callback may have switched to another layer, and the title belongs to the sheet. Drawings
  // that follow start on this layer too, until they choose their own.
  canvas.layer("Sheet");
  titleBlock(canvas, sheet);
  return { canvas, columnViews };
}

/** A sample of a fill or hatch for the key. */
export const swatch =
  (paint) =>
  (canvas, [x1, y1, x2, y2]) => {
    // A white ground, for patterns that don't fill the box.
    canvas.paint(rectangle(x1, y1, x2, y2), { colour: PAPER, pen: PENS.fine });
    paint(canvas, [
      [x1, y1],
      [x2, y1],
      [x2, y2],
      [x1, y2],
    ]);
    // The edge is drawn again because the sample covers the inner half of the first one.
    canvas.stroke(rectangle(x1, y1, x2, y2), PENS.fine);
  };
