/*
 * Checks the reader and writer of tool set files against each other, and the compression beneath
 * them against Node's zlib. Small helpers build XML texts around the part that a test is about.
 * The tests cover exact round trips, lenient reading of loosely written values, refusals with
 * their exact messages, and compressed data of very different kinds.
 */
import { deflateSync, inflateSync } from "node:zlib";
import { expect, test } from "vitest";
import type { BtxItem, BtxToolSet } from "./btxToolSet";
import { type BtxLimits, readBtx } from "./readBtx";
import { writeBtx } from "./writeBtx";
import { readZlibValue, writeZlibValue } from "./zlibValues";
import { deflateFixed } from "./zlibWriter";

/**
 * A value as the file stores it: zlib data in hex digits. Latin-1 gives one byte for each
 * character.
 */
const hex = (text: string) => deflateSync(Buffer.from(text, "latin1")).toString("hex");
const fileOf = (inner: string) => `<BluebeamRevuToolSet Version="2">${inner}</BluebeamRevuToolSet>`;
/**
 * Goes through the whole reader, so an item is tested with the same limits and checks as in a real
 * file.
 */
const itemOf = (inner: string) => readBtx(fileOf(`<ToolChestItem>${inner}</ToolChestItem>`))[0].items[0];
/**
 * Reading gives each item a new id, so ids are blanked before comparing; `item` below has an empty
 * one for the same reason.
 */
const withoutIds = (set: BtxToolSet) => ({ ...set, items: set.items.map((item) => ({ ...item, id: "" })) });

/**
 * JavaScript prints 1e-7 with an exponent, so this also checks that such a number survives writing
 * and reading.
 */
const child = { type: "AnnotationLine", raw: "<</L[0 0 1 1]>>", x: -0.25, y: 1e-7, index: 1 };
/**
 * Values that are easily lost on the way: outer blanks, XML special characters and a line end in
 * the name, the bytes 0 and 255, a fraction without a finite decimal form, and a resource without
 * data.
 */
const item: BtxItem = {
  ...{ id: "", name: " a < b & c > d\r\n", type: "Bluebeam.PDF.Annotations.AnnotationSquare", raw: "(\0\xff\r\n)" },
  ...{ x: 1 / 3, y: 2e21, index: 4, version: 1.5, mode: "properties", scale: 0.5, children: [child, child] },
  resources: [
    { id: "Image0", data: Uint8Array.of(0, 255, 10) },
    { id: "78", data: new Uint8Array() },
  ],
  sequence: {
    ...{ enabled: true, style: "letter-upper", start: -2, step: 3, reset: "document", renumber: false },
    ...{ id: "s", prefix: "A ", suffix: "" },
  },
  action: {
    ...{ kind: "goto-file", enabled: true, id: null, path: "C:\\a.pdf", relative: true, page: 2 },
    fit: { name: "XYZ", params: [1, 2.5] },
  },
  unknown: ['<Later a="&quot;1&quot;"><b>x &amp; y</b></Later>'],
};

// Each case overrides only some fields of an empty set. Together they cover all three kinds of
// action, as `item` itself brings the `goto-file` one.
test.each<Partial<BtxToolSet>>([
  { title: "Größe", baselineScale: "1:50", doScale: false, id: "cloud" },
  { title: "Ä¼ ÃŸ", items: [item], unknown: ["<Extra/>"] },
  {
    title: "図面 ≥",
    items: [{ ...item, action: { kind: "uri", enabled: false, id: "x", uri: "https://a/?b&c", dms: "d" } }],
  },
  { title: "", items: [{ ...item, action: { kind: "launch", enabled: true, id: null, path: "a", relative: false } }] },
])("a set comes back exactly as it was written: $title", (fields) => {
  const empty = { id: null, title: "", version: 1, baselineScale: null, doScale: null, items: [], unknown: [] };
  const set: BtxToolSet = { ...empty, ...fields };
  const file = writeBtx([set]);
  const [read] = readBtx(file);
  expect(withoutIds(read)).toEqual(set);
  expect(writeBtx(read)).toEqual(file);
  // Each line feed must follow a carriage return, and the file must end with a line feed.
  expect(new TextDecoder().decode(file)).not.toMatch(/[^\r]\n|[^\n]$/);
});

test("files of other programs are read as they mean it", () => {
  // Upper-case digits, broken up by blanks and line ends after every four, still have to be read
  // as one value.
  const title = deflateSync(Buffer.from("ü")).toString("hex").toUpperCase().replace(/..../g, "$& \n");
  // The text starts with a byte order mark. A blank `DoScale` is null and not false, and the id
  // loses its outer blanks.
  const [set] = readBtx(`\ufeff${fileOf(`<Title>${title}</Title><DoScale> </DoScale><CloudId> a </CloudId>`)}`);
  expect(set).toMatchObject({ title: "ü", version: 2, doScale: null, id: "a" });
  // Unreadable numbers fall back to a default, 0 for `X` but 1 for `Scale`, while `12.5pt` keeps
  // its leading number and 3.9 becomes the index 3. A resource id may be plain text or compressed.
  expect(
    itemOf(`<X>abc</X><Y> 12.5pt</Y><Scale>abc</Scale><Mode> PROPERTIES</Mode><Index>3.9</Index>
      <Resources><ID>Image0</ID><Data/></Resources><Resources><ID>${hex("a b")}</ID></Resources>
      <Sequence><Style>Other</Style><Enabled>yes</Enabled></Sequence><Action/>`),
  ).toMatchObject({
    ...{ x: 0, y: 12.5, scale: 1, mode: "properties", index: 3, raw: "" },
    resources: [{ id: "Image0" }, { id: "a b" }],
    sequence: { enabled: true, style: "none", start: 1, step: 1, reset: "page", renumber: true },
    action: { kind: "uri", enabled: false, uri: "" },
  });
});

// Each row has the message, the file and, where needed, lower limits. Most counts go just past a
// limit, such as 1001 tools. In the last row each value inflates to 600 bytes, which is under
// 1000; only the sum of 1200 breaks the limit, so the total must be kept across tools.
test.each<[string, string, Partial<BtxLimits>?]>([
  ["file is larger than 10 bytes", fileOf(""), { maxFileBytes: 10 }],
  ["XML with a DOCTYPE or ENTITY declaration is refused", `<!DOCTYPE a>${fileOf("")}`],
  ["elements nest deeper than 32", "<a>".repeat(40)],
  ["file has more than 1000000 elements", fileOf("<a/>".repeat(2_000_001))],
  ["not a tool set file: root element is <a>", "<a/>"],
  ["tool set has more than 1000 tools", fileOf("<ToolChestItem/>".repeat(1001))],
  ["a tool has more than 1024 resources", fileOf(`<ToolChestItem>${"<Resources/>".repeat(1025)}</ToolChestItem>`)],
  ["a tool has more than 256 child markups", fileOf(`<ToolChestItem>${"<Child/>".repeat(257)}</ToolChestItem>`)],
  ["<CloudId> is longer than 65536 characters", fileOf(`<CloudId>${"a".repeat(65_537)}</CloudId>`)],
  ["hex value has an odd number of digits", fileOf("<Title>789</Title>")],
  ["hex value has a character that is not a hex digit", fileOf("<Title>78g0</Title>")],
  ["value is not zlib data", fileOf("<Title>1234</Title>")],
  ["value does not inflate: bad block type", fileOf("<Title>780107</Title>")],
  ["value does not inflate: inflated data too large", fileOf(`<Title>${hex("a".repeat(17_000_000))}</Title>`)],
  [
    "value does not inflate: inflated data too large",
    fileOf(`<ToolChestItem><Raw>${hex("a".repeat(600))}</Raw></ToolChestItem>`.repeat(2)),
    { maxTotalInflatedBytes: 1000 },
  ],
])("%s", (message, file, limits) => {
  // The message is compared in full, so a change of wording or of a default limit shows up here.
  expect(() => readBtx(file, limits)).toThrow(expect.objectContaining({ name: "BtxError", message }));
});

test("compressed values are sound zlib data, and stored where that is shorter", () => {
  // A fixed seed makes the noise the same in each run, so a failure can be repeated.
  let seed = 1;
  const noise = Uint8Array.from({ length: 70_000 }, () => {
    seed = (Math.imul(seed, 1_103_515_245) + 12_345) >>> 0;
    return seed >>> 24;
  });
  const text = Buffer.from("drawing ".repeat(30_000) + String.fromCharCode(...noise.subarray(0, 300)), "latin1");
  // The noise and the zeros are both longer than 65,535 bytes, the most that one stored deflate
  // block can hold.
  for (const bytes of [new Uint8Array(), Uint8Array.of(7), noise, text, new Uint8Array(66_000)]) {
    // Node inflates the data here, so a mistake shared by this writer and its own reader can't
    // hide.
    expect(Buffer.compare(inflateSync(deflateFixed(bytes)), bytes)).toBe(0);
    const value = writeZlibValue(bytes);
    expect(Buffer.compare(readZlibValue(value, 1e6), bytes)).toBe(0);
    if (bytes.length > 0) expect(inflateSync(Buffer.from(value, "hex")).length).toBe(bytes.length);
  }
  // Noise doesn't get shorter by compression, so this is the stored case.
  expect(writeZlibValue(noise).slice(0, 4)).toBe("7801");
  // The text has 240,300 bytes. As each byte takes two hex digits, 12,000 digits mean less than
  // 6,000 bytes.
  expect(writeZlibValue(text).length).toBeLessThan(12_000);
});
