/*
 * Turns finished canvases into one PDF file. The fonts and layer groups are registered once and
 * shared by reference, then each sheet becomes a page, and the page references feed the bookmarks,
 * so the pages must exist before the catalog entries are put together. Drawing has to be finished
 * before this runs, because pages and file identity both take their operators from the canvas at
 * that moment. Nothing here depends on the clock: the dates are fixed and the identity comes from
 * the drawings.
 */
import { createHash } from "node:crypto";
import { PDFDocument, PDFHexString, PDFName } from "@cantoo/pdf-lib";
import { layerKey, POINTS_PER_MILLIMETRE } from "./canvas.mjs";

const ISSUED = new Date("2026-03-16T09:00:00Z");
const text = (value) => PDFHexString.fromText(value);
/**
 * Rounds to thousandths of a point, as the canvas does with its own numbers: a width of 841 mm
 * becomes 2383.937.
 */
const points = (box) => box.map((value) => Math.round(value * POINTS_PER_MILLIMETRE * 1000) / 1000);

/** Joins sheets of `{ number, title, size, canvas, views }` to one file. Sizes and boxes are in millimetres. */
export async function writeDocument({ title, author, faces, layers, sheets }) {
  // Keeps pdf-lib from entering its own producer and the current time.
  const document = await PDFDocument.create({ updateMetadata: false });
  const { context, catalog } = document;
  document.setTitle(title, { showInWindowTitleBar: true });
  document.setAuthor(author);
  document.setCreationDate(ISSUED);
  document.setModificationDate(ISSUED);

  // The keys are the names of the faces, because the canvas selects a font by writing that name
  // before `Tf`.
  const fonts = context.register(
    context.obj(Object.fromEntries(Object.entries(faces).map(([name, face]) => [name, fontOf(context, face)]))),
  );
  // `layers` must hold each name that a canvas draws on, since addSheet looks them up here. Its
  // order is the order of the viewer's list.
  const groups = new Map(
    layers.map((name) => [name, context.register(context.obj({ Type: "OCG", Name: text(name) }))]),
  );
  const pages = sheets.map((sheet) => addSheet(document, sheet, fonts, groups));

  // A page label with a prefix but no numbering style shows the sheet's number alone. Listing the
  // groups under `ON` makes the layers visible when the file opens.
  const entries = {
    Lang: text("en-GB"),
    OCProperties: {
      OCGs: [...groups.values()],
      D: { Name: text("Layers"), Order: [...groups.values()], ON: [...groups.values()], OFF: [] },
    },
    PageLabels: { Nums: sheets.flatMap(({ number }, index) => [index, { P: text(number) }]) },
    PageMode: "UseOutlines",
    Outlines: bookmarks(context, sheets, pages),
  };
  for (const [key, value] of Object.entries(entries)) catalog.set(PDFName.of(key), context.obj(value));
  context.trailerInfo.ID = context.obj([identity(sheets), identity(sheets)]);
  return document.save({ useObjectStreams: false, addDefaultPage: false, updateFieldAppearances: false });
}

/** The same drawings keep the same identity. */
function identity(sheets) {
  // Only the drawing operators count, in the order of the sheets; other fonts or view boxes alone
  // leave the value as it is.
  const hash = createHash("md5");
  for (const { canvas } of sheets) hash.update(canvas.content());
  return PDFHexString.of(hash.digest("hex"));
}

function addSheet(document, { size, canvas, views }, fonts, groups) {
  const { context } = document;
  const page = document.addPage(points(size));
  // The keys must match those that the canvas writes before `BDC`. layerKey keeps letters only, so
  // names have to differ in their letters: "Level 1" and "Level 2" would both become "Level".
  const used = [...canvas.layers].map((name) => [layerKey(name), groups.get(name)]);
  const entries = {
    Resources: { Font: fonts, Properties: Object.fromEntries(used) },
    Contents: context.register(context.flateStream(canvas.content())),
    // The first view is the whole sheet; only views at another scale need a box of their own.
    VP: views.filter((view, index) => index === 0 || view.scale !== views[0].scale).map(viewport),
  };
  for (const [key, value] of Object.entries(entries)) page.node.set(PDFName.of(key), context.obj(value));
  return page.ref;
}

/** What lets a reader measure: a box of the page with its scale. Of boxes that overlap, the last one holds. */
function viewport({ name, box, scale, unit }) {
  // Real units for one point of the page: at 1:100 a point is 35.28 mm, or 0.03528 m.
  const perPoint = (scale / POINTS_PER_MILLIMETRE) * (unit === "m" ? 0.001 : 1);
  const format = (label, factor, precision) => ({ Type: "NumberFormat", U: text(label), C: factor, D: precision });
  // The precision is a denominator: 100 shows hundredths of a metre, 1 shows whole millimetres.
  const precision = unit === "m" ? 100 : 1;
  // Only `X` carries the scale, and without a `Y` it holds for both directions. `D` and `A` start
  // from lengths already converted by it, hence their factor of 1.
  return {
    Type: "Viewport",
    BBox: points(box),
    Name: text(name),
    Measure: {
      Type: "Measure",
      Subtype: "RL",
      R: text(`1 ${unit} = ${scale} ${unit}`),
      X: [format(unit, perPoint, precision)],
      D: [format(unit, 1, precision)],
      A: [format(unit === "m" ? "m²" : "mm²", 1, precision)],
    },
  };
}

/** One bookmark a sheet and, below it, one for each of its views. */
function bookmarks(context, sheets, pages) {
  // The reference is taken before its object exists, because the children name it as their parent.
  const root = context.nextRef();
  // The first view is the whole sheet, which the sheet's own bookmark already shows with "Fit".
  const nodes = sheets.map(({ number, title, views }, index) => ({
    title: `${number} ${title}`,
    target: [pages[index], "Fit"],
    nodes: views.slice(1).map(({ name, box }) => ({
      title: name,
      target: [pages[index], "FitR", ...points(box)],
      nodes: [],
    })),
  }));
  context.assign(root, context.obj({ Type: "Outlines", ...bookmarkList(context, root, nodes), Count: nodes.length }));
  return root;
}

/**
 * Writes one level of bookmarks and gives the ends of its chain, which the caller spreads into the
 * parent's entry. All references are reserved first, so an entry can point to a next one that
 * isn't written yet. `nodes` must not be empty below the root, which the check on `inner` ensures.
 */
function bookmarkList(context, parent, nodes) {
  const refs = nodes.map(() => context.nextRef());
  nodes.forEach(({ title, target, nodes: inner }, index) => {
    // A negative count keeps a bookmark folded: a sheet with four views gets -3.
    const entry = {
      Title: text(title),
      Parent: parent,
      Dest: target,
      ...(index > 0 && { Prev: refs[index - 1] }),
      ...(index + 1 < refs.length && { Next: refs[index + 1] }),
      ...(inner.length > 0 && { ...bookmarkList(context, refs[index], inner), Count: -inner.length }),
    };
    context.assign(refs[index], context.obj(entry));
  });
  return { First: refs[0], Last: refs.at(-1) };
}

/**
 * Builds the chain that a font with two-byte codes needs: descriptor, descendant, then the font
 * itself. With the Identity encoding a code is the glyph's number, which is why the canvas writes
 * texts as four hex digits a glyph.
 */
function fontOf(context, face) {
  const { name, bytes, ascent, descent, capitalHeight } = face;
  const glyphs = face.glyphs();
  const descriptor = context.register(
    context.obj({
      Type: "FontDescriptor",
      FontName: name,
      Flags: 4,
      FontBBox: [-1000, descent, 2500, ascent],
      ItalicAngle: 0,
      Ascent: ascent,
      Descent: descent,
      CapHeight: capitalHeight,
      StemV: 80,
      FontFile2: context.register(context.flateStream(bytes, { Length1: bytes.length })),
    }),
  );
  // `W` holds the glyphs' own widths without kerning. The canvas writes kerns as differences from
  // these, so taking the advances instead would count them twice.
  const descendant = context.register(
    context.obj({
      Type: "Font",
      Subtype: "CIDFontType2",
      BaseFont: name,
      CIDSystemInfo: { Registry: text("Adobe"), Ordering: text("Identity"), Supplement: 0 },
      FontDescriptor: descriptor,
      CIDToGIDMap: "Identity",
      W: glyphs.flatMap(({ glyph, width }) => [glyph, [Math.round(width)]]),
    }),
  );
  return context.register(
    context.obj({
      Type: "Font",
      Subtype: "Type0",
      BaseFont: name,
      Encoding: "Identity-H",
      DescendantFonts: [descendant],
      ToUnicode: context.register(context.flateStream(unicodeMap(glyphs))),
    }),
  );
}

/**
 * Maps glyph numbers back to characters, so that text can be copied and searched.
 */
function unicodeMap(glyphs) {
  const hex = (value) => value.toString(16).padStart(4, "0");
  // A glyph that serves two characters, such as the space, reads as the first.
  const characters = new Map(glyphs.toReversed().map(({ glyph, character }) => [glyph, character]));
  // Four digits are enough because the characters of the faces all lie below 0x10000.
  const rows = [...characters].map(([glyph, character]) => `<${hex(glyph)}> <${hex(character.codePointAt(0))}>`);
  const blocks = [];
  // A block may hold at most 100 entries in this format, so 117 rows make blocks of 100 and 17.
  for (let start = 0; start < rows.length; start += 100) {
    const block = rows.slice(start, start + 100);
    blocks.push(`${block.length} beginbfchar\n${block.join("\n")}\nendbfchar`);
  }
  return `/CIDInit /ProcSet findresource begin
12 dict begin
begincmap
/CIDSystemInfo << /Registry (Adobe) /Ordering (UCS) /Supplement 0 >> def
/CMapName /Adobe-Identity-UCS def
/CMapType 2 def
1 begincodespacerange
<0000> <ffff>
endcodespacerange
${blocks.join("\n")}
endcmap
CMapName currentdict /CMap defineresource pop
end
end
`;
}
