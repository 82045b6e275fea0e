/*
 * Builds small PDF files in memory and checks what the revision code tells about them: the changes
 * after a signed part, how each certification level and field lock judges them, and which
 * signatures a scan finds. Nearly all cases start from one contract and replace single objects by
 * number, so a row shows just what differs. For changes, the contract is written first, its length
 * marks the signed end, and a second revision goes behind it before the bytes reach
 * `changesAfter`. The result then goes to `ratePermission`, so a wrong kind of change shows up as
 * a wrong judgement too.
 */
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { expect, test } from "vitest";
import { type Objects, revise, stream } from "../../test-files/signedFiles";
import { changesAfter } from "./compare";
import { ratePermission } from "./rating";
import { contentsAtGap, scanPdfSignatures, validByteRange } from "./scanSignatures";
import type { DocMdpLevel, FieldLock } from "./signaturesAndChanges";

/**
 * Carries the `/Subtype /Form` by which a stream counts as an annotation's picture; without it the
 * appearance cases would test some other object.
 */
const look = (data: string) => stream("/Type /XObject /Subtype /Form /BBox [0 0 9 9]", data);

/** A page with a markup and a form of a text field, a signed field and one that isn't. */
const CONTRACT: Objects = {
  1: "<< /Type /Catalog /Pages 2 0 R /AcroForm 5 0 R /Perms << /DocMDP 8 0 R >> >>",
  2: "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
  3: "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 99 99] /Contents 4 0 R /Annots [6 0 R 7 0 R 9 0 R 12 0 R] >>",
  4: stream("", "0 0 9 9 re f"),
  5: "<< /Fields [6 0 R 7 0 R 9 0 R] /SigFlags 3 >>",
  6: "<< /Type /Annot /Subtype /Widget /FT /Tx /T (price) /V (100) /Rect [0 0 9 9] /AP << /N 10 0 R >> >>",
  7: "<< /Type /Annot /Subtype /Widget /FT /Sig /T (owner) /V 8 0 R /P 3 0 R /Rect [20 20 10 10] >>",
  8: "<< /Type /Sig /SubFilter /adbe.pkcs7.detached /ByteRange [0 9 12 9] /Contents <3000> /Name (Ada) >>",
  9: "<< /FT /Sig /T (builder) /Kids [11 0 R] >>",
  10: look("100"),
  11: "<< /Type /Annot /Subtype /Widget /Parent 9 0 R /Rect [0 0 0.4 9] >>",
  12: "<< /Type /Annot /Subtype /Stamp /AP << /N 13 0 R >> /Rect [0 0 9 9] >>",
  13: look("paid"),
  14: "<< /Title (Bridge) >>",
};

/**
 * Object 14 counts as the description only because `/Info` names it here. The size leaves room for
 * the numbers from 20 on that the cases add.
 */
const TRAILER = "/Size 40 /Root 1 0 R /Info 14 0 R";

/**
 * `objects` replace or join those of the contract in a second revision, and `freed` are numbers
 * that this revision gives up.
 */
async function changesOf(objects: Objects, freed: readonly number[] = []) {
  const file = revise(new TestFile(), CONTRACT, TRAILER);
  // Must be taken before the second revision is written, since it marks where the signed part
  // stops. A text length serves as a byte offset here, so the objects have to keep to characters
  // of one byte.
  const end = file.text.length;
  return changesAfter(revise(file, objects, TRAILER, freed).bytes(), end);
}

/**
 * Cases derive their objects from these with `replace`, which changes the first match alone and
 * does nothing when there is none. Rewording the contract can therefore leave a case without its
 * change.
 */
const CATALOG = CONTRACT[1]!;
const PAGE = CONTRACT[3]!;
/**
 * The first " >>" closes `/Perms`, so `/DSS` lands in the catalog itself and not among the
 * permissions. Object 21 has no `/Type`, `/Subtype` or `/ByteRange`, as data of the store must not
 * have any of them.
 */
const store = { 1: CATALOG.replace(" >>", " >> /DSS 20 0 R"), 20: "<< /Certs [21 0 R] >>", 21: stream("", "cert") };

/** Each change with how an approval signature and the certification levels 1, 2 and 3 judge it. */
test.each<[string, Objects, string[], string, number[]?]>([
  ["a description", { 14: "<< /Title (Tunnel) >>" }, [], "unmodified unmodified unmodified unmodified"],
  [
    "validation data",
    store,
    ["validation Catalog security store", "validation Validation data", "validation Validation data"],
    "allowed disallowed allowed allowed",
  ],
  [
    "a filled field",
    { 6: CONTRACT[6]!.replace("100", "200"), 10: look("200") },
    ["form Field price", "appearance Appearance"],
    "allowed disallowed allowed allowed",
  ],
  [
    "a moved field",
    { 6: CONTRACT[6]!.replace("[0 0 9 9]", "[0 0 99 99]") },
    ["annotation Field price"],
    "allowed disallowed disallowed allowed",
  ],
  [
    "a second signature",
    { 9: "<< /FT /Sig /T (builder) /Kids [11 0 R] /V 20 0 R >>", 20: "<< /Type /Sig >>" },
    ["signature Signature field builder", "signature Signature"],
    "allowed disallowed allowed allowed",
  ],
  [
    "a signature's look whose font has its widths in a list of their own",
    {
      9: "<< /Subtype /Widget /FT /Sig /T (builder) /V 23 0 R /AP << /N 20 0 R >> >>",
      20: stream("/Type /XObject /Subtype /Form /BBox [0 0 9 9] /Resources << /Font << /F 21 0 R >> >>", "(B) Tj"),
      21: "<< /Type /Font /Subtype /Type1 /BaseFont /Own /Widths 22 0 R >>",
      22: "[500 600]",
      23: "<< /Type /Sig >>",
    },
    [
      "signature Signature field builder",
      "appearance Appearance",
      "appearance Font",
      "appearance Appearance resource",
      "signature Signature",
    ],
    "allowed disallowed allowed allowed",
  ],
  [
    "a replaced signature",
    { 7: CONTRACT[7]!.replace("8 0 R", "20 0 R"), 20: "<< /Type /Sig >>" },
    ["content Signature field owner", "signature Signature"],
    "warning disallowed disallowed disallowed",
  ],
  [
    "a new signature field",
    {
      3: PAGE.replace("6 0 R", "6 0 R 20 0 R"),
      5: "<< /Fields [6 0 R 7 0 R 9 0 R 20 0 R] /SigFlags 3 >>",
      20: "<< /Subtype /Widget /FT /Sig /T (x) >>",
    },
    ["form Page annotations", "form Form", "signature Signature field x"],
    "allowed disallowed allowed allowed",
  ],
  [
    "a markup",
    { 3: PAGE.replace("6 0 R", "6 0 R 20 0 R"), 20: "<< /Type /Annot /Subtype /Ink >>" },
    ["annotation Page annotations", "annotation Ink annotation"],
    "allowed disallowed disallowed allowed",
  ],
  [
    "a markup on a sheet whose size was rounded",
    {
      3: PAGE.replace("99 99", "99.0004 99").replace("6 0 R", "6 0 R 20 0 R"),
      20: "<< /Type /Annot /Subtype /Ink >>",
    },
    ["annotation Page annotations", "annotation Ink annotation"],
    "allowed disallowed disallowed allowed",
  ],
  [
    "a filled field whose place was rounded",
    { 6: CONTRACT[6]!.replace("100", "200").replace("9 9]", "9.0004 9]") },
    ["form Field price"],
    "allowed disallowed allowed allowed",
  ],
  ["a markup's look alone", { 13: look("open") }, ["annotation Appearance"], "allowed disallowed disallowed allowed"],
  [
    "page content",
    { 4: stream("", "0 0 8 8 re f") },
    ["content Page content"],
    "warning disallowed disallowed disallowed",
  ],
  ["a page", { 3: PAGE.replace("99 99", "50 50") }, ["content Page"], "warning disallowed disallowed disallowed"],
  [
    "another certification",
    { 1: CATALOG.replace("8 0 R", "7 0 R") },
    ["content Catalog"],
    "warning disallowed disallowed disallowed",
  ],
  ["a removed object", {}, ["content Removed object"], "warning disallowed disallowed disallowed", [13]],
])("%s is told and judged", async (_, objects, expected, ratings, freed) => {
  const changes = await changesOf(objects, freed);
  // The order counts as well: the expected lists follow the object numbers.
  expect(changes.changes.map(({ kind, type }) => `${kind} ${type}`)).toEqual(expected);
  // The four words of a row stand for these in turn. An added markup is "allowed disallowed
  // disallowed allowed", since only level 3 and a signature without a level take annotations.
  // Changed content gives a mere warning without a level and is disallowed with one.
  const levels: (DocMdpLevel | null)[] = [null, 1, 2, 3];
  // Without a lock no field can be locked, so the kinds of the changes alone decide.
  expect(levels.map((level) => ratePermission(changes, level, null, "owner").status).join(" ")).toBe(ratings);
});

/**
 * Left without its brackets so that a case can add `/Widths`, through which a picture leads to an
 * object that is also a field's value.
 */
const FONT = "/Type /Font /Subtype /Type1 /BaseFont /Own";
const withFont = (font: string) => stream(`/Subtype /Form /BBox [0 0 9 9] /Resources << /Font << /F ${font} >> >>`, "");
/**
 * The sheet is 0.003 units wide, which at 200000 points each makes 600 points. Moving an edge by
 * 0.0019 looks like rounding but shifts it by 380 points.
 */
const ownUnit = (left: number) => PAGE.replace("[0 0 99 99]", `[${left} 0 0.003 0.003] /UserUnit 200000`);
/**
 * The sheet ends at 99. A box from 99 on shares only an edge with it, while one from 98.9985 shows
 * a strip 0.0015 wide, so a tiny step turns nothing into something.
 */
const cropped = (left: number) => PAGE.replace("/Contents", `/CropBox [${left} 0 200 99] /Contents`);

/** Prepared before it was signed, so that a change that looks harmless shows something else. */
test.each<[string, Objects, Objects, string]>([
  [
    "a value that is added as the resource of a look",
    { 6: CONTRACT[6]!.replace("(100)", "20 0 R") },
    { 13: withFont(`<< ${FONT} /Widths 20 0 R >>`), 20: "(900)" },
    "content Object",
  ],
  [
    "a value that is added as a look",
    { 6: CONTRACT[6]!.replace("(100)", "20 0 R") },
    { 13: withFont("20 0 R"), 20: stream("", "900") },
    "content Stream",
  ],
  ["a crop box that misses the sheet by a hair", { 3: cropped(99) }, { 3: cropped(98.9985) }, "content Page"],
  ["a sheet with a huge unit", { 3: ownUnit(0) }, { 3: ownUnit(0.0019) }, "content Page"],
  [
    "a field on such a sheet",
    { 3: ownUnit(0) },
    { 6: CONTRACT[6]!.replace("[0 0", "[0.0019 0") },
    "annotation Field price",
  ],
])("%s is no harmless change", async (_, prepared, objects, expected) => {
  // The prepared objects come last in the spread and so replace the contract's own; they belong to
  // the signed part.
  const file = revise(new TestFile(), { ...CONTRACT, ...prepared }, TRAILER);
  const end = file.text.length;
  const { changes } = await changesAfter(revise(file, objects, TRAILER).bytes(), end);
  // Other changes may be told beside this one, so the list need not match as a whole.
  expect(changes.map(({ kind, type }) => `${kind} ${type}`)).toContain(expected);
});

// The third row changes only the picture, object 10, and still counts as a change of its field.
// With "Exclude" a named field is the one left free, so `price` may change there.
test.each<[FieldLock, Objects, string[]]>([
  [{ action: "Include", fields: ["price"] }, { 6: CONTRACT[6]!.replace("100", "200") }, ["price"]],
  [{ action: "Include", fields: ["price"] }, { 6: CONTRACT[6]!.replace("/V (100)", "") }, ["price"]],
  [{ action: "Include", fields: ["price"] }, { 10: look("200") }, ["price"]],
  [{ action: "Exclude", fields: ["price"] }, { 6: CONTRACT[6]!.replace("100", "200") }, []],
  [{ action: "All", fields: [] }, { 6: CONTRACT[6]!.replace("100", "200") }, ["price"]],
])("the lock %j finds a locked field changed", async (lock, objects, expected) => {
  const rating = ratePermission(await changesOf(objects), null, lock, "owner");
  expect(rating.lockedFieldsChanged).toEqual(expected);
  expect(rating.status).toBe(expected.length > 0 ? "disallowed" : "allowed");
  // The same change is no breach when `price` is the signature's own field, which its lock leaves
  // out.
  expect(ratePermission(await changesOf(objects), null, lock, "price").lockedFieldsChanged).toEqual([]);
});

test("the signatures of a file are listed with their places and rules", async () => {
  const { signatures, unsigned } = await scanPdfSignatures(revise(new TestFile(), CONTRACT, TRAILER).bytes());
  // The rectangle comes from widget 11, a kid of the field. That widget has no `/P` and isn't
  // among the page's annotations, hence no page.
  expect(unsigned).toEqual([{ field: "builder", page: null, rect: [0, 0, 0.4, 9] }]);
  // The contract gives the corners as 20 20 10 10, and they are expected in rising order. Level 2
  // is expected although the signature has no `/Reference`: the catalog's `/DocMDP` names it.
  expect(signatures).toMatchObject([
    { field: "owner", sigObject: 8, page: 0, rect: [10, 10, 20, 20], invisible: false, name: "Ada", docMdp: 2 },
  ]);
  // The dictionary does have `/Contents`, but the range leaves out just bytes 9 to 11, which don't
  // hold that string, so null is expected.
  expect(signatures[0]).toMatchObject({ type: "Sig", byteRange: [0, 9, 12, 9], contents: null, reason: null });
});

// Field 7 is reached through the page's `/Annots` alone. Field 9 stands there too, but has neither
// a value nor a `/Subtype`, and isn't expected among the unsigned.
test("a signature that the form doesn't list is found on its page", async () => {
  const objects = { ...CONTRACT, 5: "<< /Fields [6 0 R] >>" };
  const { signatures, unsigned } = await scanPdfSignatures(revise(new TestFile(), objects, TRAILER).bytes());
  expect([signatures.map(({ field }) => field), unsigned]).toEqual([["owner"], []]);
});

const reference = (method: string, params: string) =>
  `/Reference [<< /TransformMethod /${method} /TransformParams << ${params} >> >>]`;

// A level that is missing or unknown, such as 7, counts as 2. The signature's own rule holds when
// the catalog names no certification, but not when it names another object. Of the locked fields
// the 5 is dropped, as it is no string, and an unknown action gives no lock.
test.each<[string, string, DocMdpLevel | null, FieldLock | null]>([
  ["8 0 R", reference("DocMDP", "/P 3"), 3, null],
  ["8 0 R", reference("DocMDP", "/P 7"), 2, null],
  ["8 0 R", reference("DocMDP", ""), 2, null],
  ["null", reference("DocMDP", "/P 1"), 1, null],
  ["9 0 R", reference("DocMDP", "/P 1"), null, null],
  [
    "9 0 R",
    reference("FieldMDP", "/Action /Include /Fields [(a) (b) 5]"),
    null,
    { action: "Include", fields: ["a", "b"] },
  ],
  ["9 0 R", reference("FieldMDP", "/Action /Bogus"), null, null],
])("with the certification %s, %s is read", async (certification, rules, docMdp, lock) => {
  const catalog = CATALOG.replace("8 0 R", certification);
  // Put before `/Name`, so the rules become entries of the signature dictionary itself.
  const signature = CONTRACT[8]!.replace("/Name", `${rules} /Name`);
  const { signatures } = await scanPdfSignatures(
    revise(new TestFile(), { ...CONTRACT, 1: catalog, 8: signature }).bytes(),
  );
  expect(signatures[0]).toMatchObject({ docMdp, lock });
});

test("byte ranges lie within the file and leave out one string", () => {
  // The second part ends at 200 + 50 = 250, exactly the file's length, which is still valid.
  expect(validByteRange([0, 100, 200, 50], 250)).toBe(true);
  // In turn: no range, an end at 251, a start other than 0, a first part that runs into the
  // second, a fraction, and too few numbers.
  for (const range of [null, [0, 100, 200, 51], [1, 99, 200, 50], [0, 201, 200, 50], [0, 1.5, 200, 50], [0, 1, 2]]) {
    expect(validByteRange(range, 250)).toBe(false);
  }
  // The range covers only the two parentheses, so the gap is exactly the text.
  const gap = (text: string) => contentsAtGap(Buffer.from(`(${text})`), [0, 1, text.length + 1, 1]);
  // White space between the digits is skipped, and a last single digit is filled up with 0: 8
  // becomes 0x80.
  expect(gap("<30 8\n>")).toEqual(Uint8Array.of(0x30, 0x80));
  // The gap has to be one whole string in angle brackets; two strings with something between them
  // are refused as well.
  expect([gap("30"), gap("<30"), gap("<30> 5 0 obj <30>"), gap("<")]).toEqual([null, null, null, null]);
});
