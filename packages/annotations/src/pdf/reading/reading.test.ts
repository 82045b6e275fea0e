/*
 * Builds small PDF files as text, reads them with `readPdfAnnotations` and checks what comes out.
 * Most tests look at the serialized XFDF, either as raw elements through `read` or as markups
 * through `readXfdf`, so that writing and reading back are covered too. The annotations get object
 * numbers in the order in which a test lists them, and both the references between them and the
 * expected ids rely on those numbers. The last test follows the id stamps, whose state is asked
 * for by the byte array of a file.
 */
import { BLACK, TRANSPARENT } from "@quorvel/core/geometry/colour";
import { attributeOf, childElements, childNamed, parseXml, serializeXml } from "@quorvel/core/guardedXml";
import { plainFile } from "@quorvel/pdf/security/testFiles";
import { describe, expect, test } from "vitest";
import { readXfdf } from "../../xfdf/documents";
import { carryIdStampState, idStampsFor, markIdStampsDone } from "./idStampState";
import { stampAnnotationIds } from "./idStamps";
import { readPdfAnnotations } from "./readPdfAnnotations";

/**
 * The fixed objects take 1 to 4, and tests add their own from 5 on. References such as `10 0 R`
 * and ids such as `pdf-0-10` are written out in the tests, so they must change along with this
 * number.
 */
const FIRST = 10;
const BLUE = { r: 0, g: 0, b: 255, a: 1 };

/** A page with these annotations, held by the objects from 10 on; "[...]" stands in the page's list itself. */
function fileWith(annotations: readonly string[], more: Readonly<Record<number, string>> = {}): Uint8Array {
  // `[10 0 R]` lists the first annotation a second time, and `[<< ... >>]` puts a dictionary
  // without an object number into the list.
  const stored = annotations.map((text, index) => (text.startsWith("[") ? text.slice(1, -1) : `${FIRST + index} 0 R`));
  // A bracketed text still uses up its number, though the page doesn't refer to that object: after
  // one in second place, the third annotation is object 12.
  const objects = annotations.map((text, index) => [FIRST + index, `<< /Type /Annot ${text} >>`] as const);
  // `more` is spread last, so that it can replace a fixed object, such as the catalog in 1, as
  // well as add new ones.
  return plainFile(
    {
      1: "<< /Type /Catalog /Pages 2 0 R >>",
      2: "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
      3: `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 200 100] /Annots [${stored.join(" ")}] >>`,
      4: "<< /Type /XObject /Subtype /Form /BBox [0 0 9 9] /Length 1 >>\nstream\nn\nendstream",
      ...Object.fromEntries(objects),
      ...more,
    },
    "/Root 1 0 R",
  );
}

/**
 * The corners are given in reverse on purpose: a reader that puts them in order tells 10,5,30,20.
 */
const RECT = "/Rect [30 20 10 5]";

/**
 * `elements` also holds the notes that tell decisions, if there are any, because it comes from
 * `xfdf` and not from `tree`.
 */
async function read(...annotations: string[]) {
  const result = await readPdfAnnotations(fileWith(annotations));
  const annots = result.xfdf === null ? null : childNamed(parseXml(result.xfdf), "annots");
  // Spreading runs the getters of the result and leaves plain values, so `xfdf` is serialized once
  // more here.
  return { ...result, elements: annots ? childElements(annots) : [] };
}

describe("other programs' annotations", () => {
  // Null stands for an attribute that must be missing. Colours are worked out by their number of
  // parts: four are CMYK, so 0 1 1 0 becomes #FF0000, one is grey, so 0.5 becomes #808080, and two
  // give no colour. A leader offset of 20000 is dropped while a length of -5 stays, and 2.12345 is
  // rounded to 2.1235. The margins 1 2 3 4 come out as 1,4,3,2, with the second and fourth
  // exchanged, unless custom data is there.
  test.each<[name: string, annotation: string, attributes: Record<string, string | null>]>([
    [
      "common entries",
      "/Square /T (Ann) /F 4 /CA 0.25",
      { rect: "10,5,30,20", title: "Ann", flags: "print", opacity: "0.25", color: null },
    ],
    ["CMYK", "/Square /C [0 1 1 0] /IC [0.5]", { color: "#FF0000", "interior-color": "#808080" }],
    ["two colour parts", "/Square /C [0 1]", { color: null }],
    ["dashes without lengths", "/Square /BS << /W 2 /S /D >>", { style: "dash", dashes: null, width: "2" }],
    ["a dashed cloud", "/Square /BS << /S /D >> /BE << /S /C >>", { style: "cloudy", dashes: "3", intensity: "2" }],
    ["an old border", "/Square /Border [0 0 3]", { width: "3", style: null }],
    [
      "a line",
      "/Line /L [1 2 3 4] /LE [/Butt /None] /LL -5 /LLO 20000",
      { start: "1,2", end: "3,4", head: "Butt", leaderLength: "-5", "leader-offset": null },
    ],
    [
      "a caption",
      "/Line /CP /Top /CO [0 2.12345]",
      { caption: "no", "caption-style": "Top", "caption-offset-h": null, "caption-offset-v": "2.1235" },
    ],
    [
      "a note",
      "/Text /State (Accepted) /StateModel (Marked)",
      { icon: "Comment", state: "Accepted", statemodel: "Marked" },
    ],
    [
      "free text",
      "/FreeText /C [1 0 0] /IC [1 0 0] /Q 1 /Rotate 90",
      { color: "#FF0000", "interior-color": null, justification: "centered", rotation: "90" },
    ],
    ["a callout", "/FreeText /CL [1 2 3 4] /LE /Circle", { callout: "1,2,3,4", head: "Circle" }],
    ["a callout without an end", "/FreeText /CL [1 2 3 4]", { head: "None" }],
    ["old-style dashes", "/Square /Border [0 0 2 [5 3]]", { width: "2", style: "dash", dashes: "5,3" }],
    // The reader of the element exchanges the margins again where it finds the other viewer's data.
    ["exchanged margins", "/FreeText /RD [1 2 3 4] /FontSize 9", { fringe: "1,4,3,2" }],
    [
      "exchanged margins with custom data",
      '/FreeText /RD [1 2 3 4] /FontSize 9 /TrnCustomData ({"a":"b"})',
      { fringe: "1,2,3,4" },
    ],
  ])("%s", async (_, annotation, attributes) => {
    const { elements } = await read(`/Subtype ${annotation} ${RECT}`);
    // Compares the attributes that the row names and no others, so an additional one goes
    // unnoticed.
    const found = Object.keys(attributes).map((name) => [name, attributeOf(elements[0], name)]);
    expect(Object.fromEntries(found)).toEqual(attributes);
  });

  // Covers incomplete input as well: the fifth number of the vertices has no partner and is left
  // out, and so is the gesture that has a single number. Of the custom data the text value stays
  // and the number goes.
  test("keep what stands in children", async () => {
    const measure = "/Measure << /R (1 cm = 1 m) /D [<< /U (m) /C 0.1 >>] >>";
    const { elements } = await read(
      `/Subtype /PolyLine /Vertices [1 2 3 4 5] /Contents (Wall) ${measure} ${RECT}`,
      `/Subtype /Ink /InkList [[1 2 3 4] [5]] /TrnCustomData ({"a":"b","c":1}) ${RECT}`,
      `/Subtype /FreeText /Contents (a) /DS (font: Arial) /RC (<p style="text-align: justify">a</p>) ${RECT}`,
      `/Subtype /Text /RC (<?xml version="1.0"?><body><p>a&#13;</p><p>b</p></body>) ${RECT}`,
    );
    // The measure gives just a unit and a factor; the rest of the number format is filled in. The
    // alignment of the rich text moves into the default style, and its paragraphs become lines of
    // the contents where the annotation has no `/Contents`.
    expect(elements.map((element) => element.children.map((child) => serializeXml(child as never)).join(""))).toEqual([
      '<vertices>1,2;3,4</vertices><contents>Wall</contents><measure scale="1 cm = 1 m"><distance>' +
        '<numberformat unit="m" factor="0.1" precision="100" display="D" decimal-symbol="." thousands-symbol=","' +
        ' unit-prefix="" unit-suffix="" unit-position="S"/></distance></measure>',
      '<trn-custom-data bytes="{&quot;a&quot;:&quot;b&quot;}"/><inklist><gesture>1,2;3,4</gesture></inklist>',
      "<defaultstyle>font: Arial; text-align: justify</defaultstyle><contents>a</contents>",
      "<contents>a\nb</contents>",
    ]);
  });

  test("are passed over where XFDF has nothing for them", async () => {
    // A link without a target, a highlight without quads and a square whose rectangle has two
    // numbers: none yields an element. As the file holds no other elements either, `xfdf` is null
    // and not an empty document.
    const bytes = fileWith([`/Subtype /Link ${RECT}`, `/Subtype /Highlight ${RECT}`, "/Subtype /Square /Rect [1 2]"]);
    expect(await readPdfAnnotations(bytes)).toMatchObject({ xfdf: null, count: 0 });
  });

  test("that count become groups by colour", async () => {
    const count = (colour: string, subject: string) =>
      `/Subtype /Text /C [${colour}] /Subj (${subject}) /TrnCustomData ({"trn-is-count":"true"}) ${RECT}`;
    const { xfdf } = await read(count("1 0 0", "Note"), count("1 0 0", "Door"), count("0 1 0", "Count"));
    const markups = readXfdf(xfdf!).annotations;
    // The two red ones form a group although their subjects differ, and the second answers the
    // first. The green one has to take "Count 2", because the red group already has the name
    // "Count".
    expect(
      markups.map((markup) => [markup.subject, markup.type === "text" && markup.count?.group, markup.inReplyTo]),
    ).toEqual([
      ["Count", "Count", null],
      ["Count", "Count", "pdf-0-10"],
      ["Count 2", "Count 2", null],
    ]);
    expect(markups[0].data).toMatchObject({ "takeoff.countStyle": { shape: "check", size: 14 } });
  });
});

test("free text that only its appearance tells is read from there, where its codes are plain", async () => {
  // A move along the line keeps the words together, so "One", " t" and "wo" make "One two". The
  // move down by 9 starts a new line before "three".
  const shown = "BT /F 9 Tf 5 20 Td (One) Tj 3 0 Td [( t) 20 (wo)] TJ 0 -9 Td (three) ' ET";
  const textOf = async (encoding: string) => {
    const fonts = `/Resources << /Font << /F << /Type /Font /Encoding /${encoding} >> >> >>`;
    const look = `<< /Subtype /Form /BBox [0 0 9 9] ${fonts} /Length ${shown.length} >>\nstream\n${shown}\nendstream`;
    const { xfdf } = await readPdfAnnotations(fileWith([`/Subtype /FreeText ${RECT} /AP << /N 5 0 R >>`], { 5: look }));
    return readXfdf(xfdf!).annotations[0].contents;
  };
  expect(await textOf("WinAnsiEncoding")).toBe("One two\nthree");
  // With Identity-H the codes select glyphs and are not characters, so no text is better than a
  // wrong one.
  expect(await textOf("Identity-H")).toBe("");
});

// The form is read like a drawing. A width of 4 under a scale of .5 counts as 2, and two nested
// rectangles filled by `f*` leave a frame, which is taken as a blue outline without a fill. What
// the annotation says itself goes first: `/C` wins over the red stroke, and `/BS` gives the width
// of 3. The last form calls itself twice, so the reading must stop by itself, and it finds no
// colour.
test.each<[shown: string, annotation: string, markup: object]>([
  ["1 0 0 RG 4 w 0 0 m 9 9 l S", "/Line /L [1 2 3 4]", { colour: { r: 255, g: 0, b: 0, a: 1 }, strokeWidth: 4 }],
  ["q .5 0 0 .5 0 0 cm 4 w 0 0 m 9 9 l S Q", "/Ink /InkList [[1 2 3 4]]", { colour: BLACK, strokeWidth: 2 }],
  ["0 0 1 rg /Pale gs 0 0 9 9 re f", "/Square", { colour: TRANSPARENT, fillColour: BLUE, opacity: 0.25 }],
  ["0 0 1 rg 0 0 9 9 re 1 1 7 7 re f*", "/Square", { colour: BLUE, fillColour: TRANSPARENT }],
  [
    "/Inner Do",
    "/Square /CA 0.5 /BS << /W 3 >>",
    { colour: BLUE, fillColour: TRANSPARENT, opacity: 0.5, strokeWidth: 3 },
  ],
  ["1 0 0 RG 0 0 m 9 9 l S", "/Line /L [1 2 3 4] /C [0 0 1]", { colour: BLUE }],
  ["[6 2] 1 d 0 0 m 9 9 l S", "/Line /L [1 2 3 4]", { colour: BLACK, border: { style: "dashed", dashes: [6, 2] } }],
  ["/Itself Do /Itself Do", "/Line /L [1 2 3 4]", { colour: TRANSPARENT }],
])("a markup without colours has those that it is shown in: %s", async (shown, annotation, markup) => {
  // All forms share the resources in object 7, which is how form 5 can name itself and form 6.
  const form = (text: string) =>
    `<< /Subtype /Form /BBox [0 0 9 9] /Resources 7 0 R /Length ${text.length} >>\nstream\n${text}\nendstream`;
  const file = fileWith([`/Subtype ${annotation} ${RECT} /AP << /N 5 0 R >>`], {
    5: form(shown),
    6: form("0 0 1 RG 0 0 9 9 re S"),
    7: "<< /XObject << /Inner 6 0 R /Itself 5 0 R >> /ExtGState << /Pale << /ca 0.25 >> >> >>",
  });
  expect(readXfdf((await readPdfAnnotations(file)).xfdf!).annotations[0]).toMatchObject(markup);
});

// Objects 12 and 13 are copies that still carry the names "a" and "b" of the first pair. Names
// already taken are replaced by ids from the object numbers, and the copied reply follows its
// `/IRT` to object 12 instead of the written "a".
test("copied annotations have ids of their own and answer one another", async () => {
  const own = (id: string, more = "") => `/Subtype /Text /QuorvelXFDF (<text page="0" name="${id}" ${more}/>) ${RECT}`;
  const reply = own("b", 'inreplyto="a"');
  const { elements } = await read(own("a"), `${reply} /IRT 10 0 R`, own("a"), `${reply} /IRT 12 0 R`);
  expect(elements.map((element) => [attributeOf(element, "name"), attributeOf(element, "inreplyto")])).toEqual([
    ["a", null],
    ["b", "a"],
    ["pdf-0-12", null],
    ["pdf-0-13", "pdf-0-12"],
  ]);
});

test("ids come from the annotation or its place", async () => {
  const { elements } = await read(
    `/Subtype /Square /NM (a) ${RECT}`,
    `[<< /Subtype /Circle ${RECT} >>]`,
    `/Subtype /Square ${RECT}`,
  );
  // The dictionary in the list has no object number, so its id ends in its index there, 1.
  expect(elements.map((element) => attributeOf(element, "name"))).toEqual(["a", "pdf-0-1", "pdf-0-12"]);
});

// The first annotation already has the name that object 11 would get, so that one ends in "-2".
// `\000` is a null character, which XML can't hold, so the third falls back on its number. The
// repeated reference to object 10 adds no markup.
test("ids differ, and XFDF holds them as they are", async () => {
  const { xfdf } = await read(
    `/Subtype /Square /NM (pdf-0-11) ${RECT}`,
    `/Subtype /Square ${RECT}`,
    `/Subtype /Square /NM (a\\000) ${RECT}`,
    "[10 0 R]",
  );
  const ids = readXfdf(xfdf!).annotations.map(({ id }) => id);
  expect(ids).toEqual(["pdf-0-11", "pdf-0-11-2", "pdf-0-12"]);
});

test("review notes tell the status of what they answer, through the notes before them", async () => {
  const { decisions, count, xfdf } = await read(
    `/Subtype /Square /NM (a) ${RECT}`,
    `/Subtype /Text /IRT 10 0 R /State (Rejected) ${RECT}`,
    `/Subtype /Text /IRT 11 0 R /State /Accepted /StateModel (Review) ${RECT}`,
    `/Subtype /Text /IRT 10 0 R /State (Marked) /StateModel (Marked) ${RECT}`,
    `/Subtype /Text /IRT 14 0 R /State (Accepted) ${RECT}`, // answers itself
    `/Subtype /Text /NM (why) /IRT 11 0 R /Contents (Why?) ${RECT}`,
  );
  // The rejection in 11 and the acceptance in 12, which answers it, are both about "a". Neither
  // has a date, so their order in the file decides and the acceptance comes last.
  expect([...decisions].map(([id, told]) => [id, told.at(-1)?.status])).toEqual([["a", "accepted"]]);
  // The square, the "Marked" note, the note that answers itself and the question remain markups;
  // the two decisions don't count.
  expect(count).toBe(4);
  const markups = readXfdf(xfdf!).annotations;
  expect([markups.length, markups[0].data["review.status"]]).toEqual([4, "accepted"]);
  expect(markups.find(({ id }) => id === "why")?.inReplyTo).toBe("a"); // who answers a decision answers the markup
});

// The cloud belongs to a group whose first member is the text. A note whose id starts with the
// review note id of the cloud was made here, and it stays with the cloud alone.
test("a decision about a member of a group is one about the group, unless it was made here", async () => {
  const decidedWith = async (id: string) => {
    const { decisions } = await read(
      `/Subtype /FreeText /NM (text) ${RECT}`,
      `/Subtype /Square /NM (cloud) /IRT 10 0 R /RT /Group ${RECT}`,
      `/Subtype /Text /NM (${id}) /IRT 11 0 R /State (Accepted) ${RECT}`,
    );
    return [...decisions.keys()].sort();
  };
  expect(await decidedWith("x")).toEqual(["cloud", "text"]);
  expect(await decidedWith("cloud-review-state")).toEqual(["cloud"]);
});

test("own markups come back as they were written, on the page where they are", async () => {
  const own = '(<square page="7" name="a" rect="1,2,3,4" odd="x"/>)';
  const look = `/AP << /N 4 0 R >> ${RECT}`;
  const { elements, appearances, count } = await read(
    `/Subtype /Link /QuorvelXFDF ${own} ${look}`,
    `/Subtype /Square /QuorvelXFDF ${own.replace('"a"', '"b"')} /QuorvelOwnAP true ${look}`,
    `/Subtype /Square /QuorvelXFDF (<square) /NM (c) ${look}`,
  );
  expect(count).toBe(3);
  // The written page 7 gives way to page 0, where the annotation is. The attribute is removed and
  // added again, hence its place at the end, while the unknown `odd` survives.
  expect(serializeXml(elements[0])).toBe('<square name="a" rect="1,2,3,4" odd="x" page="0"/>');
  // The element of the third can't be parsed, so its rectangle comes from `/Rect`, as for a
  // foreign markup.
  expect(attributeOf(elements[2], "rect")).toBe("10,5,30,20");
  // All three have the same appearance stream, but just the one with `/QuorvelOwnAP true` is drawn
  // from it.
  expect(appearances).toEqual([{ id: "b", pdfId: "11R", page: 0, rect: { x1: 10, y1: 5, x2: 30, y2: 20 } }]);
});

test("a comment that another program edited is read as it now is", async () => {
  const own = '<text name="a" date="D:20250101"><contents>old</contents></text>';
  const comments = async (date: string) => {
    const { elements } = await read(`/Subtype /Text /M (${date}) /Contents (new) /QuorvelXFDF (${own}) ${RECT}`);
    return childElements(elements[0]).map((child) => serializeXml(child));
  };
  expect(await comments("D:20250102")).toEqual(["<contents>new</contents>"]);
  // Both texts tell the same moment, so this is no edit: dates are compared by what they mean, not
  // by how they are written.
  expect(await comments("D:20250101000000Z")).toEqual(["<contents>old</contents>"]);
});

// Flags 36 are 4 for print and 32 for no view, and 2 is hidden. The last square has a dictionary
// of states where a stream is expected, so it appears in neither list.
test("appearances are kept of what is shown, apart from those that the screen doesn't show", async () => {
  const look = `/AP << /N 4 0 R >> ${RECT}`;
  const { appearances, printOnly } = await read(
    `/Subtype /Square /NM (shown) ${look}`,
    `/Subtype /Square /NM (printed) /F 36 ${look}`,
    `/Subtype /Square /NM (hidden) /F 2 ${look}`,
    `/Subtype /Text /NM (note) ${look}`,
    `/Subtype /Square /NM (states) /AP << /N << /On 4 0 R >> >> ${RECT}`,
  );
  expect(appearances.map(({ id }) => id)).toEqual(["shown", "note"]);
  expect(printOnly).toEqual(["printed", "hidden"]);
});

test("what is no markup is kept beside them", async () => {
  // Replaces the catalog. The loose text between the two elements is dropped.
  const catalog = '<< /Type /Catalog /Pages 2 0 R /QuorvelXFDFOther (<a/>text<b c="d"/>) >>';
  const { xfdf, count } = await readPdfAnnotations(fileWith([], { 1: catalog }));
  expect(count).toBe(0);
  expect(readXfdf(xfdf!).other.map((element) => serializeXml(element))).toEqual(["<a/>", '<b c="d"/>']);
});

test("ids are stamped into the file once, before its pages change", async () => {
  const bytes = fileWith([
    `/Subtype /Square ${RECT}`,
    `/Subtype /Text /NM () ${RECT}`,
    `/Subtype /Square /NM (a) ${RECT}`,
  ]);
  expect(idStampsFor(bytes)).toBeUndefined();
  await readPdfAnnotations(bytes);
  // An empty `/NM` counts as none, so the second needs a stamp too; "a" has its name already.
  expect([...idStampsFor(bytes)!]).toEqual(["pdf-0-10", "pdf-0-11"]);

  const stamped = (await stampAnnotationIds(bytes))!;
  expect(idStampsFor(stamped)?.size).toBe(0);
  // Reads a fresh copy, to show that the ids now come from the file and are the same as before the
  // stamping.
  const { xfdf } = await readPdfAnnotations(stamped.slice());
  expect(readXfdf(xfdf!).annotations.map(({ id }) => id)).toEqual(["pdf-0-10", "pdf-0-11", "a"]);

  expect(await stampAnnotationIds(stamped)).toBeNull();
  // A copy of the bytes is another array, so its state has to be carried over explicitly.
  const copy = stamped.slice();
  carryIdStampState(stamped, copy);
  expect(idStampsFor(copy)?.size).toBe(0);
  carryIdStampState(bytes, stamped.slice());
  markIdStampsDone(bytes);
  // Two annotations in these bytes still lack a name, but the mark alone is enough to skip the
  // stamping.
  expect(await stampAnnotationIds(bytes)).toBeNull();
});
