/*
 * Checks the counts and cuts of the content scan, on whole streams and on pieces, and the search
 * for names in raw bytes.
 */
import { expect, test } from "vitest";
import { namesInBytes, scanContentBounds, scanContentChunks } from "./boundedScan";

const bytes = (text: string) => new TextEncoder().encode(text);

// In the first row the fill ends at byte 12 and the stroke at 26. The "Tj" inside an array isn't
// counted, and an open text object allows no cut, which leaves 0.
test.each([
  ["0 0 1 1 re f 1 2 m 3 4 l S", 2, 26],
  ["1 2 m 3 4 l", 0, 0],
  ["q 0 0 1 1 re f Q BT (a (b\\) Tj) c) Tj ET", 2, 40],
  ["q 0 0 1 1 re f 0 0 1 1 re f", 2, 27],
  ["BT [(a) Tj (b)] TJ", 1, 0],
  ["/A <</B <3c3e>>> BDC /X Do EMC % S S\n/S sh", 2, 42],
  ["BI /W 1 ID aEIb EI Q", 1, 20],
])("counts the items of %s and cuts behind whole ones", (content, items, cut) => {
  expect(scanContentBounds(bytes(content))).toMatchObject({ items, cut, broken: false, bounded: false });
});

// The last row nests 65 arrays where 64 are allowed; the others end inside a token or image data.
test.each(["0 0 1 1 re f (open", "0 0 1 1 re f <3c", "0 0 1 1 re f BI ID abc", `0 0 1 1 re f ${"[".repeat(65)} S`])(
  "gives up where %s breaks off, and keeps the cut before",
  (content) => expect(scanContentBounds(bytes(content))).toMatchObject({ items: 1, cut: 12, broken: true }),
);

test("cuts inside the window, outside of saved states unless that loses too much", () => {
  const fill = "0 0 1 1 re f\n";
  const scan = (content: string) => scanContentBounds(bytes(content), { windowItems: 10, items: 15 });
  expect(scan(fill.repeat(20))).toMatchObject({ items: 20, cutItems: 10, cut: 10 * fill.length - 1, bounded: true });
  // The cut outside of saved states wins while it has at least half the items of the last one
  // anywhere: 5 of 10 is enough, 4 of 10 isn't.
  expect(scan(`${fill.repeat(5)}q ${fill.repeat(9)}`)).toMatchObject({ cutItems: 5, bounded: false });
  expect(scan(`${fill.repeat(4)}q ${fill.repeat(9)}`)).toMatchObject({ cutItems: 10 });
  // Values above the default or below 0 are ignored.
  expect(scanContentBounds(bytes(fill), { items: 9e9, bytes: -1 }).bounded).toBe(false);
});

test("a stream in pieces gives the same, wherever it is split", () => {
  const content = bytes("q (a\\)b) Tj <</K <3c>>> BDC BI /W 1 ID xEI EI /Name Do EMC Q % end\n0 0 1 1 re f* 1 0 0 RG");
  const whole = scanContentBounds(content);
  for (let size = 1; size < 12; size++) {
    // Starts one piece early, so that the first call gives offset 0. Past the end the piece is
    // empty, which ends the scan.
    let at = -size;
    const next = () => {
      at += size;
      return content.subarray(at, at + size);
    };
    expect(scanContentChunks(next)).toEqual({ ...whole, prefix: content.subarray(0, whole.cut) });
  }
});

test("finds whatever looks like a name", () => {
  expect(namesInBytes(bytes("/A#20B Do(/C)/A#20B/D#4 / /E#zz"))).toEqual(["A B", "C", "D#4", "E#zz"]);
});
