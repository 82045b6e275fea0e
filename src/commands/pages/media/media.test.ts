import type { RendererDocument } from "@quorvel/viewer/document/renderer/rendererLibrary";
import { expect, test } from "vitest";
import { mediaFileName } from "./mediaFileName";
import { alertTexts, readAttachedFiles, readDocumentScripts } from "./rendererReads";
import { soundToWav } from "./soundToWav";

const plain = { rate: 8000, channels: 1, bits: 8, encoding: "Raw" };

/** The first sample behind the header. */
const firstSample = (file: Uint8Array<ArrayBuffer>) => new DataView(file.buffer).getInt16(44, true);

// The muLaw rows are its lowest value and a zero. ALaw has no zero: its two values nearest to it
// are 8 and -8.
test.each([
  ["muLaw", 0x00, -32_124],
  ["muLaw", 0xff, 0],
  ["ALaw", 0xd5, 8],
  ["ALaw", 0x55, -8],
])("the %s byte %i is the sample %i", (encoding, byte, sample) => {
  expect(firstSample(soundToWav({ ...plain, encoding }, Uint8Array.of(byte)))).toBe(sample);
});

test("sounds become files that say how they are to be played", () => {
  // A thousand samples of one byte follow the 44 of the header. A signed 0 has to become 128, the
  // middle of bytes without a sign.
  const file = soundToWav({ ...plain, encoding: "/Signed" }, new Uint8Array(1000));
  const view = new DataView(file.buffer);
  expect([file.length, view.getUint32(28, true), view.getUint16(32, true), file[44]]).toEqual([1044, 8000, 1, 128]);
  const stereo = { ...plain, channels: 2, bits: 16, encoding: "Signed" };
  // The bytes are 0xff, 0xfe and then zeros. The odd one at the end makes no whole sample and is
  // dropped, which leaves 250 stereo pairs of 4 bytes.
  const samples = new Uint8Array(1001).fill(255, 0, 1).fill(254, 1, 2);
  expect(soundToWav(stereo, samples)).toHaveLength(1044);
  // With the higher byte first this is 0xfffe, which is -2 as a signed word.
  expect(firstSample(soundToWav(stereo, samples))).toBe(-2);
  expect(firstSample(soundToWav({ ...stereo, encoding: "Raw" }, samples))).toBe(0xfffe - 32_768);
});

test.each([
  [{ rate: 500 }, "Sound rate 500 is out of range"],
  [{ channels: 9 }, "Sound channel count 9 is out of range"],
  [{ bits: 24 }, "24-bit sound is not supported"],
])("%j can't be played", (params, sentence) => {
  expect(() => soundToWav({ ...plain, ...params }, new Uint8Array(9))).toThrow(new RangeError(sentence));
});

// A call with a variable tells no text and is passed over. A text of 501 characters is one over
// the limit, and isn't found at all rather than cut.
test.each([
  ["app.alert({cMsg: 'Saved', nIcon: 3})", ["Saved"]],
  [String.raw`if (a) app.alert("Say \"yes\"\nnow"); app.alert(text); app.alert( 'b' )`, ['Say "yes"\nnow', "b"]],
  [`app.alert("${"x".repeat(501)}")`, []],
])("%j would tell %j", (source, texts) => {
  expect(alertTexts(source)).toEqual(texts);
});

// There are 100,000 openings and no text in any of them, so each one is a failed try. The time
// stays bounded because the pattern looks ahead a limited way from each.
test("a long script is searched quickly", () => {
  const start = performance.now();
  expect(alertTexts("app.alert({".repeat(100_000))).toEqual([]);
  expect(performance.now() - start).toBeLessThan(5000);
});

// The first name holds a mark that turns the reading direction, and would be shown as if it ended
// in jpg. The last one is cut to 100 characters before the ending is added, so the ending
// survives.
test.each([
  ["Walk\u202egpj.exe", "video/mp4", "Walk_gpj.mp4"],
  ["../a/b.MP4", "video/mp4", "a_b.MP4"],
  ["plan.final", "", "plan.final"],
  [" ... ", "audio/wav", "media.wav"],
  ["x".repeat(120), "video/ogg", `${"x".repeat(100)}.ogv`],
])("%j of type %j is saved as %j", (name, type, saved) => {
  expect(mediaFileName(name, type)).toBe(saved);
});

test("scripts and files are listed, without those that can't be read", async () => {
  const pdf = new TextEncoder().encode("%PDF-1.7");
  // The second page has no scripts, and asking for the third throws. Neither may keep the first
  // page's script from being listed.
  const pages = [new Map([["PageOpen", "app.alert('Hi')"]]), null];
  const document = {
    numPages: 3,
    getJSActions: async () => new Map([["OpenAction", ["one()", " "]]]),
    getPage: async (number: number) => {
      if (number > 2) throw new Error("damaged");
      return { getJSActions: async () => pages[number - 1] };
    },
    getAttachments: async () =>
      new Map([
        ["a", { filename: "", content: pdf }],
        ["b", { filename: "b.txt", description: "Notes" }],
        ["c", { filename: "c.txt" }],
      ]),
    // The file `c` comes without content and fails here, so it is missing from the list. The file
    // `b` gets its bytes through this call.
    getAttachmentContent: async (key: string) => {
      if (key === "c") throw new Error("damaged");
      return Uint8Array.of(1);
    },
  } as unknown as RendererDocument;
  expect(await readDocumentScripts(document)).toEqual([
    { where: "Document open", source: "one()", alerts: [] },
    { where: "Page open, page 1", source: "app.alert('Hi')", alerts: ["Hi"] },
  ]);
  expect(await readAttachedFiles(document)).toEqual([
    { name: "a", description: "", bytes: pdf, isPdf: true },
    { name: "b.txt", description: "Notes", bytes: Uint8Array.of(1), isPdf: false },
  ]);
});
