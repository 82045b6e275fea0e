/*
 * Checks the CMap readers on small inputs built by hand and on real packed files. Text programs,
 * ToUnicode streams, packed bytes and `cmap` tables go straight to their parsers, while the tests
 * of predefined and document CMaps go through the registered files. Those files live in module
 * state that is not reset between tests, so a name registered by one test is still there for the
 * next, until newer files push it out.
 */
import { readFileSync } from "node:fs";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { latin1Bytes } from "@quorvel/pdf/objects/syntax/text";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { describe, expect, test } from "vitest";
import { cmapFormat4, cmapFormat12, cmapTable } from "../../programs/truetype/testFonts";
import { addCMapFile, orderingUnicodeMap, predefinedCMap } from "./cmapFiles";
import { readCmapTable } from "./cmapTable";
import { loadDocumentCMaps } from "./documentCMaps";
import { readEmbeddedCMap } from "./embeddedCMap";
import { parsePackedCMap } from "./packedCMap";
import { parseTextCMap } from "./textCMap";
import { parseToUnicode } from "./toUnicode";
import { cidCMapUnicode } from "./unicodeTable";

/**
 * The packed files come from the installed `pdfjs-dist` package, so the tests that use them need
 * it in `node_modules`.
 */
const shippedFile = (name: string) =>
  new Uint8Array(readFileSync(new URL(`../../../../../node_modules/pdfjs-dist/cmaps/${name}.bcmap`, import.meta.url)));

const TWO_BYTES = "begincodespacerange <0000> <FFFF> endcodespacerange ";
const entriesOf = (map: ReadonlyMap<number, number> | undefined) => Object.fromEntries(map ?? []);

describe("CMap programs", () => {
  const read = (text: string, base?: Parameters<typeof parseTextCMap>[1]) => parseTextCMap(latin1Bytes(text), base);

  test("prefer single codes to ranges, and their own entries to those of the used CMap", () => {
    const base = {
      bytes: 2,
      cids: new Map([
        [1, 90],
        [9, 99],
      ]),
    } as const;
    // The range gives 1 to 3 the CIDs 10 to 12, and the single code then changes 2 from 11 to 50.
    // The range from 5 to 4 is empty, and `<zz>` is no hexadecimal string, so the 3 after it has
    // no code. From the base only 9 is taken, since 1 is already mapped.
    const cmap = read(
      `${TWO_BYTES} begincidrange <0001> <0003> 10 <00 05> <0004> 7 endcidrange begincidchar <0002> 50 <zz> 3 endcidchar`,
      base,
    );
    expect(cmap?.bytes).toBe(2);
    expect(entriesOf(cmap?.cids)).toEqual({ 2: 50, 1: 10, 3: 12, 9: 99 });
  });

  test("take the code width of the used CMap, and never mix widths", () => {
    const char = "begincidchar <01> 1 endcidchar";
    // With neither a codespace nor a used CMap, nothing tells how wide a code is.
    expect(read(char)).toBeNull();
    expect(read(char, { bytes: 1, cids: new Map() })?.bytes).toBe(1);
    expect(read(`begincodespacerange <00> <80> <8140> <9FFC> endcodespacerange ${char}`)).toBeNull();
    expect(read(TWO_BYTES + char, { bytes: 1, cids: new Map([[1, 1]]) })).toBeNull();
  });

  test("cut ranges at the last CID", () => {
    const cmap = read(`${TWO_BYTES} begincidrange <0000> <FFFF> 65000 endcidrange`);
    // 65000 + 535 is 65535, so the codes 0 to 535 get a CID and the rest get none.
    expect([cmap?.cids.size, cmap?.cids.get(535)]).toEqual([536, 65535]);
  });
});

describe("ToUnicode streams", () => {
  const OVERLONG = "F".repeat(20);

  // The maps lead from character to code. In the first case code 1 keeps U+0041 although code 2
  // names it too, code 3 stands for two characters and is dropped, and the surrogate pair is
  // U+20000, or 131072. In the second the list has one item more than the range has codes. The
  // overlong range in the last case must not keep the range after it from being read.
  test.each([
    ["<01> <0041> <02> <0041> <03> <00660069> <04> <D840DC00>", "bfchar", { 65: 1, 131072: 4 }],
    ["<05> <06> [<0041> <0042> <0043>] <10> <11> <0061>", "bfrange", { 65: 5, 66: 6, 97: 16, 98: 17 }],
    ["<01> <02> <00410042>", "bfrange", {}],
    [`<${OVERLONG}> <${OVERLONG}> <0041> <07> <07> <0042>`, "bfrange", { 66: 7 }],
  ])("%s as %s", (text, kind, codes) => {
    expect(entriesOf(parseToUnicode(latin1Bytes(`begin${kind} ${text} end${kind}`)))).toEqual(codes);
  });

  test("cover 256 codes with one range", () => {
    const codes = parseToUnicode(latin1Bytes("beginbfrange <0000> <FFFF> <0041> endbfrange"));
    expect([codes.size, codes.get(0x41 + 255)]).toEqual([256, 255]);
  });

  // Each text holds about 400,000 characters of openings that never close, which a backtracking
  // pattern would scan again from every start.
  test.each(["<0> <1> [", "<", "< < <00"])("are read in time when full of %s", (part) => {
    const text = `beginbfrange ${part.repeat(400_000 / part.length)} endbfrange`;
    const start = performance.now();
    parseToUnicode(latin1Bytes(text));
    expect(performance.now() - start).toBeLessThan(2000);
  });
});

/**
 * Lengths and letters below 128 take one byte each as packed numbers, so plain bytes serve here.
 */
const letters = (text: string) => [text.length, ...latin1Bytes(text)];
/**
 * 0xe1 is type 7, a text record, with subtype 1, the name of the used CMap.
 */
const usedCMap = (name: string) => [0xe1, ...letters(name)];
/** Codespaces 0000 to FFFF, then one CID for the code 5. */
const oneCid = (cid: number) => [0x01, 1, 0, 0, 0x83, 0xff, 0x7f, 0x41, 1, 0, 5, cid];

describe("packed CMaps", () => {
  const read = (...bytes: number[]) => parsePackedCMap(Uint8Array.from([0, ...bytes]));

  test("read single codes and ranges, the later entry winning", () => {
    // Codes 5 and 6 (a sequence) to 20 and 22, codes 6 to 7 and 9 to 9 to 30 and 40.
    const cmap = read(0x01, 1, 0, 0, 0x83, 0xff, 0x7f, 0x51, 2, 0, 5, 20, 2, 0x61, 2, 0, 6, 1, 30, 1, 0, 40);
    // Code 6 first gets 22, which is 20 + 1 plus the stored 2 that stands for 1; the range then
    // replaces it with 30.
    expect(entriesOf(cmap?.cids)).toEqual({ 5: 20, 6: 30, 7: 31, 9: 40 });
  });

  test("tell one-byte and two-byte codes apart by their number", () => {
    // A one-byte codespace from 00 to 7F, then a two-byte one that holds a single code. 8140 lies
    // above 255 and can be told from one byte; 0080 can't.
    const codespaces = (high: number, low: number) => [0x00, 1, 0, 0x7f, 0x01, 1, high, low, 0];
    expect(read(...codespaces(0x81, 0x40), 0x40, 1, 65, 34)).toMatchObject({ bytes: 2, mixed: true });
    expect(read(...codespaces(0x00, 0x80), 0x40, 1, 65, 34)).toBeNull();
  });

  // Where a case begins with `oneCid(1)`, that part alone would be accepted, so the refusal comes
  // from what follows it. The comment's length, 0x88 0x01, is 8 * 128 + 1 = 1025, one more than
  // the limit.
  test.each([
    ["no codes", [0x01, 1, 0, 0, 0]],
    ["a cut number", [0x01, 1, 0, 0, 0x83]],
    ["a count beyond the data", [...oneCid(1), 0x41, 100, 0, 5, 1]],
    ["a long comment", [...oneCid(1), 0xe0, 0x88, 0x01, ...new Array(1025).fill(65)]],
    ["an unknown record", [...oneCid(1), 0xc1, 1]],
    ["a used CMap that isn't there", [...usedCMap("Gone-H"), ...oneCid(1)]],
  ])("are refused for %s", (_, bytes) => expect(read(...bytes)).toBeNull());
});

describe("predefined CMaps", () => {
  test("fail in circles, until a file is registered that ends the circle", () => {
    const file = (used: string, cid: number) => Uint8Array.from([1, ...usedCMap(used), ...oneCid(cid)]);
    addCMapFile("Round-A", file("Round-B", 1));
    addCMapFile("Round-B", file("Round-A", 2));
    expect([predefinedCMap("Round-A"), predefinedCMap("Round-B")]).toEqual([null, null]);
    // Registering a file clears the parsed CMaps, and with them the null kept for Round-A. Its own
    // entry for 5 then wins over that of Round-B, and 6 comes from Identity-H.
    addCMapFile("Round-B", file("Identity-H", 2));
    expect(predefinedCMap("Round-A")).toMatchObject({ bytes: 2, vertical: true });
    expect([5, 6].map((code) => predefinedCMap("Round-A")?.cids.get(code))).toEqual([1, 6]);
  });

  test("keep 32 files, the newest ones", () => {
    for (let i = 0; i <= 32; i++) {
      // Registering Many-0 again makes it the newest, so Many-32 pushes out Many-1 instead.
      if (i === 32) addCMapFile("Many-0", Uint8Array.from([0, ...oneCid(1)]));
      expect(addCMapFile(`Many-${i}`, Uint8Array.from([0, ...oneCid(1)]))).toBe(true);
    }
    expect([0, 1, 2].map((i) => predefinedCMap(`Many-${i}`) !== null)).toEqual([true, false, true]);
    expect(addCMapFile("Identity-H", Uint8Array.of(0))).toBe(false);
    expect(addCMapFile("../x", Uint8Array.of(0))).toBe(false);
  });

  test("give the characters of the shipped files", () => {
    // Holds only as long as no earlier test has registered the Japan1 file.
    expect(orderingUnicodeMap("Japan1")).toBeNull();
    for (const name of ["90ms-RKSJ-H", "Adobe-Japan1-UCS2"]) expect(addCMapFile(name, shippedFile(name))).toBe(true);
    const table = cidCMapUnicode("90ms-RKSJ-H", "Japan1");
    expect([0x41, 0x93fa, 0x967b].map((code) => table?.unicode.get(code))).toEqual(["A", "日", "本"]);
    expect(table?.codespaces[0]).toEqual({ bytes: 1, low: 0, high: 0x80 });
    expect(table?.codespaces.at(-1)).toEqual({ bytes: 2, low: 0x8100, high: 0xfcff });
  });
});

describe("CMaps of a document", () => {
  const program = (text: string) => `${TWO_BYTES} begincidchar ${text} endcidchar`;

  test("an embedded CMap builds on the streams and the predefined CMap that it uses", () => {
    const file = new TestFile()
      .stream(1, "/UseCMap 2 0 R", program("<0001> 11"))
      .stream(2, "/UseCMap 3 0 R", "broken")
      .stream(3, "/UseCMap /Identity-H", `/Identity-H usecmap ${program("<0001> 30 <0002> 32")}`)
      .stream(4, "/UseCMap 4 0 R", program("<0001> 44"));
    const objects = PdfObjects.open(file.bytes());
    const cmap = readEmbeddedCMap(objects, { kind: "ref", num: 1, gen: 0 });
    // Stream 1 gives code 1, stream 3 gives code 2, and Identity-H gives code 3. The broken stream
    // 2 adds nothing but still leads on to stream 3.
    expect([1, 2, 3].map((code) => cmap?.cids.get(code))).toEqual([11, 32, 3]);
    // Stream 4 names itself as its base and is read once.
    expect(readEmbeddedCMap(objects, { kind: "ref", num: 4, gen: 0 })?.cids.size).toBe(1);
  });

  test("the files that a form needs are fetched with those that they use", async () => {
    const font = (encoding: string) =>
      `<< /Subtype /Type0 /Encoding /${encoding} /DescendantFonts [<< /Subtype /CIDFontType0 ` +
      "/CIDSystemInfo << /Ordering (Korea1) >> >>] >>";
    const fonts = `/A ${font("KSCms-UHC-V")} /B ${font("Identity-H")} /C ${font("Lost-H")}`;
    const file = new TestFile().object(1, `<< /AcroForm << /DR << /Font << ${fonts} >> >> >> >>`);
    const objects = PdfObjects.open(file.write("trailer << /Root 1 0 R >>").bytes());
    const asked: string[] = [];
    const fetchFile = async (name: string) => {
      asked.push(name);
      if (name === "Lost-H") throw new Error("offline");
      return shippedFile(name);
    };
    expect(await loadDocumentCMaps(objects, fetchFile)).toEqual(["KSCms-UHC-V", "Adobe-Korea1-UCS2", "KSCms-UHC-H"]);
    expect(await loadDocumentCMaps(objects, fetchFile)).toEqual([]);
    // Identity-H is built in and never asked for. KSCms-UHC-H joins the end of the queue once the
    // file that uses it is read, and Lost-H, which failed, is asked for again by the second call.
    expect(asked).toEqual(["KSCms-UHC-V", "Adobe-Korea1-UCS2", "Lost-H", "KSCms-UHC-H", "Lost-H"]);
    expect(predefinedCMap("KSCms-UHC-V")?.vertical).toBe(true);
  });
});

describe("cmap tables", () => {
  const read = (table: Uint8Array, len = table.length) =>
    entriesOf(readCmapTable(new DataView(table.buffer, table.byteOffset, table.length), { off: 0, len }));
  // Codes 65 and 66 with a delta of 10, which gives the glyphs 75 and 76.
  const short = cmapFormat4([65, 66, 10]);

  test.each([
    ["prefer format 12", cmapTable([3, 1, short], [0, 4, cmapFormat12([70, 71, 5])]), { 70: 5, 71: 6 }],
    ["read format 4 without U+FFFF", cmapTable([3, 1, short]), { 65: 75, 66: 76 }],
    ["pass over symbol subtables", cmapTable([3, 0, short]), {}],
    ["stay within the basic plane", cmapTable([3, 10, cmapFormat12([0xfffe, 0xffffffff, 1])]), { 65534: 1, 65535: 2 }],
  ])("%s", (_, table, glyphs) => expect(read(table)).toEqual(glyphs));

  test("give nothing when cut", () => {
    const table = cmapTable([3, 1, short]);
    // The stated length of 1000 is more than the bytes there are, so the reader has to go by the
    // file's own end.
    for (let length = 0; length < table.length; length++) expect(read(table.slice(0, length), 1000)).toEqual({});
  });
});
