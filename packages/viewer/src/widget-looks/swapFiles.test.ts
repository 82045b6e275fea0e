/*
 * Checks the PDFs made to draw form widgets with another look, by building them in memory and
 * reading them back. One drawing with two buttons feeds both ways of making them: an update
 * appended to the original bytes, and a separate file. `looksOf` reopens a result and follows its
 * page tree to the widgets' normal appearances, so the tests compare drawn content rather than
 * object layout. The tables at the end try the text scanning that the appended update relies on.
 */
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { latin1Bytes, latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { DEFAULT_CAPTION_FONT } from "./icon-looks/captionLayout";
import { appendSwapUpdate } from "./swap-files/appendSwapUpdate";
import { buildSwapFile } from "./swap-files/buildSwapFile";
import { findStartXref, scanPdfValue, trailerSecurityText } from "./swap-files/lastSection";
import { SWAP_FILE_LIMITS, type SwapFileLimits } from "./swap-files/objectGatherer";
import { buttonDrawing, GREEN_FORM, ICON, YELLOW_FORM } from "./testButtons";
import type { AppearanceSwap, IconLook } from "./widgetLook";

/**
 * The box repeats the icon form's 10 by 20, and layout 2 puts the caption below the icon.
 */
const ICON_LOOK: IconLook = {
  caption: "Go",
  captionSize: 0,
  captionFont: DEFAULT_CAPTION_FONT,
  captionColour: null,
  icon: { num: ICON, gen: 0 },
  bbox: { x1: 0, y1: 0, x2: 10, y2: 20 },
  layout: 2,
  background: null,
  border: null,
  borderWidth: 1,
  fit: { when: "A", how: "P", at: [0.5, 0.5] },
};
const RECT = { x1: 10, y1: 10, x2: 50, y2: 40 };
const GEOMETRY = {
  mediaBox: { x1: 0, y1: 0, x2: 200, y2: 100 },
  cropBox: { x1: 5, y1: 5, x2: 195, y2: 95 },
  userUnit: 1,
};

const swapTo = (num: number, look: AppearanceSwap["look"]): AppearanceSwap => ({
  ref: { num, gen: 0 },
  rect: RECT,
  rotation: 0,
  look,
});
const showing = (num: number, stream: number) => swapTo(num, { stream: { num: stream, gen: 0 } });
/**
 * One swap of each kind: the first only points at a stream that the file has, the second makes
 * `writeSwap` add a new object.
 */
const SWAPS = [showing(100, GREEN_FORM), swapTo(101, { icon: ICON_LOOK })];

const plain = buttonDrawing(["/FT /Btn /T (a)", "/FT /Btn /T (b)"]);

/** The content of the normal appearance of each widget of the only page. */
function looksOf(bytes: Uint8Array, password = ""): (string | null)[] {
  const objects = PdfObjects.open(bytes, { password });
  const inner = (value: Parameters<typeof objects.dict>[0], key: string) => objects.dict(value)?.entries.get(key);
  const pages = inner(inner(objects.trailer ?? undefined, "Root"), "Pages");
  const page = objects.array(inner(pages, "Kids"))?.[0];
  // The list has one entry per widget, null where no appearance can be read, so its length also
  // counts the widgets.
  return (objects.array(inner(page, "Annots")) ?? []).map((widget) => {
    const data = objects.streamData(inner(inner(widget, "AP"), "N"));
    return data && latin1Text(data);
  });
}

const GREEN_CONTENT = "0 1 0 rg 0 0 20 20 re f";
const ICON_CONTENT = expect.stringMatching(/^q .* \/QvIcon Do Q\nq .* \(Go\) Tj ET Q$/);

test("an update behind the file turns widgets into buttons with the looks wanted", () => {
  const updated = appendSwapUpdate(PdfObjects.open(plain), plain, SWAPS)!;
  expect(updated.subarray(0, plain.length)).toEqual(plain);
  expect(faultsOf(updated)).toBe("");
  expect(looksOf(updated)).toEqual([GREEN_CONTENT, ICON_CONTENT]);

  const objects = PdfObjects.open(plain);
  expect(appendSwapUpdate(objects, plain, [])).toBeNull();
  // Neither swap is usable: 303 lies just past the highest form, 302, and a right edge of 10
  // equals the left one, which leaves no width.
  expect(
    appendSwapUpdate(objects, plain, [showing(303, GREEN_FORM), { ...SWAPS[0], rect: { ...RECT, x2: 10 } }]),
  ).toBeNull();
  // The objects come from the whole file, but the bytes lack their end, where a PDF names its
  // newest section.
  expect(appendSwapUpdate(objects, plain.subarray(0, plain.length - 30), SWAPS)).toBeNull();
});

test("an encrypted file keeps its security, and new looks need its key", () => {
  const file = protectWithPasswords(plain, { openPassword: "user" });
  const opened = appendSwapUpdate(PdfObjects.open(file, { password: "user" }), file, SWAPS)!;
  expect(faultsOf(opened, "user")).toBe("");
  expect(looksOf(opened, "user")).toEqual([GREEN_CONTENT, ICON_CONTENT]);
  const security = trailerSecurityText(file, findStartXref(file)!);
  expect(security).toMatch(/^\/Encrypt \d+ 0 R \/ID \[/);
  expect(latin1Text(opened).endsWith(`${security} >>\nstartxref\n${findStartXref(opened)}\n%%EOF\n`)).toBe(true);

  // Without the password a reference to an existing stream can still be written, but a new stream
  // can't be encrypted. The second widget therefore stays without an appearance, and with that
  // swap alone there is no update.
  const locked = PdfObjects.open(file);
  expect(looksOf(appendSwapUpdate(locked, file, SWAPS)!, "user")).toEqual([GREEN_CONTENT, null]);
  expect(appendSwapUpdate(locked, file, SWAPS.slice(1))).toBeNull();
});

test("a file of its own holds only the widgets and what their looks need", () => {
  const file = protectWithPasswords(plain, { openPassword: "user" });
  const objects = PdfObjects.open(file, { password: "user" });
  const built = buildSwapFile(objects, SWAPS, GEOMETRY)!;
  expect(faultsOf(built)).toBe("");
  expect(looksOf(built)).toEqual([GREEN_CONTENT, ICON_CONTENT]);
  const copy = PdfObjects.open(built);
  // The yellow form and object 4 are reached from neither look, so they stay behind.
  expect([GREEN_FORM, ICON, YELLOW_FORM, 4].map((num) => copy.get(num) !== undefined)).toEqual([
    true,
    true,
    false,
    false,
  ]);
  // A user unit of 1 is left unwritten; 2 appears between the crop box and the resources.
  expect(latin1Text(built)).toContain("/MediaBox [0 0 200 100] /CropBox [5 5 195 95] /Resources");
  expect(latin1Text(buildSwapFile(objects, SWAPS, { ...GEOMETRY, userUnit: 2 })!)).toContain("95] /UserUnit 2 /Res");
});

test("a widget whose look costs too much is left out alone, and shared objects count once", () => {
  const objects = PdfObjects.open(plain);
  // What `costOf` gives for the green form: 64 for the object and 23 bytes of content, 87
  // together.
  const cost = 64 + GREEN_CONTENT.length;
  const built = (limits: Partial<SwapFileLimits>, ...swaps: AppearanceSwap[]) => {
    const bytes = buildSwapFile(objects, swaps, GEOMETRY, { ...SWAP_FILE_LIMITS, ...limits });
    return bytes && looksOf(bytes).length;
  };
  const both = [showing(100, GREEN_FORM), showing(101, GREEN_FORM)];
  // The second widget finds the form already taken and adds nothing, so room for 87 bytes or one
  // object serves both.
  expect([built({ maxBytes: cost }, ...both), built({ maxObjects: 1 }, ...both)]).toEqual([2, 2]);
  // The icon's form costs 64 + 48 = 112, over 87. A refused look leaves nothing counted, so the
  // two after it still fit.
  expect(built({ maxBytes: cost }, showing(100, ICON), ...both)).toBe(2);
  expect(built({ maxBytesPerWidget: cost - 1 }, ...both)).toBeNull();
  // Repeats of one widget aren't merged; the list is cut at the limit on swaps.
  const many = Array.from({ length: 600 }, () => both[0]);
  expect(built({}, ...many)).toBe(512);
});

// The blanks make the file longer than 3000 bytes, so 12 lies inside it and 5000 beyond its end. A
// `startxref` without a number is passed over for an earlier one.
test.each([
  ["startxref\n12\n%%EOF\n\n", 12],
  ["startxref\n12\n%%EOF\nstartxref\n34\n%%EOF\nrest of a mail", 34],
  ["startxref 12 startxref\n%%EOF", 12],
  ["startxref\n5000\n%%EOF", null],
  ["%%EOF", null],
])("finds the newest section of a file that ends in %j", (end, offset) =>
  expect(findStartXref(latin1Bytes(" ".repeat(3000) + end))).toBe(offset),
);

// Brackets inside strings don't count: in the first row the escaped parenthesis and the `]` belong
// to the text. A value that never closes, or doesn't open with a bracket, gives null.
test.each([
  ["[<0A> (a\\)(]) >>)] /Next", "[<0A> (a\\)(]) >>)]"],
  ["<< /V 2 /O (>>) /CF << /A [1] >> >> >>", "<< /V 2 /O (>>) /CF << /A [1] >> >>"],
  ["(a(b)c) d", "(a(b)c)"],
  ["<48>", "<48>"],
  ["(never closed", null],
  ["<48", null],
  ["[1 2", null],
  ["/Name", null],
  ["] 1", null],
])("cuts the value at the start of %j out", (text, value) => expect(scanPdfValue(text, 0)).toBe(value));
