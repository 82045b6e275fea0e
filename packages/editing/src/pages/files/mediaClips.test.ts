/*
 * Runs the listing of films, models and sounds on small built files, along with the naming of
 * media types. The expected lists also show what is left out, since annotations that are no clips
 * or are broken stand among the good ones. Sizes are counted in bytes of the sample data, and two
 * cases pass a small budget to see who gets the space.
 */
import { zlibSync } from "fflate";
import { expect, test } from "vitest";
import { testPage, testPdf, testStream } from "../testPdfs";
import { readMediaClips, readSoundClips } from "./mediaClips";
import { mediaTypeOf } from "./mediaTypes";

/**
 * The corners are given in reverse; the clips must have them sorted, from 10, 20 to 30, 40.
 */
const RECT = "/Rect [30 40 10 20]";
/**
 * Twelve bytes of an MP4 start come before the data, so "one" makes a stream of 15 bytes and
 * "packed" one of 18.
 */
const film = (data: string, entries = "") => testStream(`\x00\x00\x00\x18ftypmp42${data}`, entries);
/**
 * Has two names, of which /UF must win: "old" appears in no expected result.
 */
const file = (stream: number, name: string) =>
  `<< /Type /Filespec /F (old) /UF (${name}) /EF << /F ${stream} 0 R >> >>`;
const richMedia = (files: string, entries = "") =>
  `<< /Subtype /RichMedia ${RECT} /RichMediaContent << /Assets << /Names [${files}] >> ${entries} >> >>`;

test("clips are listed with their assets and the first film or sound that can be played", async () => {
  const bytes = testPdf({
    3: testPage(`/Annots [10 0 R 11 0 R 12 0 R 13 0 R 14 0 R 15 0 R]`),
    5: film("one"),
    6: film("packed", "/Filter /LZWDecode"),
    7: testStream("model", "/Subtype /PRC"),
    10: richMedia(`(a) ${file(6, "packed")} (b) ${file(5, "one.mp4")} (c) ${file(5, "again")}`),
    11: `<< /Subtype /Screen ${RECT} /T (Plan) /A << /R << /C << /D (elsewhere.mov) >> >> >> >>`,
    12: `<< /Subtype /3D ${RECT} /3DD 7 0 R >>`,
    13: "<< /Subtype /Movie /Rect [1 2 3] >>",
    14: `<< /Subtype /Link ${RECT} >>`,
    15: richMedia("", `/Configurations [<< /Subtype /Flash /Instances [<< /Asset ${file(7, "A.SWF")} >>] >>]`),
  });
  // Of six annotations four remain: the movie has a rectangle of three numbers, and a link is no
  // clip.
  const [media, screen, model, flash, ...others] = await readMediaClips(bytes);
  expect(others).toEqual([]);
  const rect = { x1: 10, y1: 20, x2: 30, y2: 40 };
  expect(media).toMatchObject({ page: 0, rect, index: 0, kind: "richMedia", name: "Media clip 1", type: "Video" });
  // The third asset, "again", shares stream 5 with "one.mp4" and isn't listed a second time.
  expect(media.assets).toEqual([
    { name: "packed", size: 18, mime: "video/mp4" },
    { name: "one.mp4", size: 15, mime: "video/mp4" },
  ]);
  // The first asset is LZW-packed and can't be played, so the next one is taken.
  expect(media.playable).toMatchObject({ name: "one.mp4", mime: "video/mp4" });
  // The buffer is exactly as long as the film, so the bytes are no view into the larger file.
  expect(media.playable?.bytes.buffer.byteLength).toBe(15);
  // The film lies outside the document: its type is known from the name, but there is nothing to
  // list or play.
  expect(screen).toMatchObject({ name: "Plan", type: "Video", assets: [], playable: null });
  expect(model).toMatchObject({ type: "3D", assets: [{ name: "3D model (PRC)", mime: "model/prc" }] });
  // Its list of assets is empty, so the file is found through the configuration; the ending counts
  // in capitals too.
  expect(flash).toMatchObject({ type: "Flash", assets: [{ mime: "application/x-shockwave-flash" }] });
});

test("all films of a file share one budget", async () => {
  const annotations = [5, 6].map((stream) => richMedia(`(a) ${file(stream, "film")}`));
  const bytes = testPdf({ 3: testPage(`/Annots [${annotations.join(" ")}]`), 5: film("one"), 6: film("two") });
  const clips = await readMediaClips(bytes, 20);
  // Each film has 15 bytes. The first leaves 5 of 20, so the second is still listed but can't be
  // played.
  expect(clips.map(({ playable }) => playable !== null)).toEqual([true, false]);
});

test("sounds are unpacked within one budget", async () => {
  const packed = String.fromCharCode(...zlibSync(new Uint8Array(1000)));
  const sound = (stream: number, entries = "") => `<< /Subtype /Sound ${RECT} /Sound ${stream} 0 R ${entries} >>`;
  const bytes = testPdf({
    3: testPage(`/Annots [${sound(5, "/Contents (Note) /T (Ann)")} ${sound(6)} ${sound(7)} ${sound(5)} ${sound(8)}]`),
    5: testStream(packed, "/R 8000 /Filter /FlateDecode"),
    6: testStream("ab", "/R 0"),
    7: testStream("abcd", "/R 22050 /C 2 /B 16 /E /Signed"),
    8: testStream("ab", "/R 8000"),
  });
  const clips = await readSoundClips(bytes, 1500);
  // The first sound takes 1000 of 1500 bytes. The one with rate 0 is dropped, and the repeat of
  // stream 5 no longer fits, yet the smaller one after it does. Numbers in the names count the
  // clips that are kept, and /Contents goes before /T.
  expect(clips.map(({ name, samples }) => [name, samples.length])).toEqual([
    ["Note", 1000],
    ["Sound clip 2", 4],
    ["Sound clip 3", 2],
  ]);
  // The stream gives just its rate; one channel, 8 bits and "Raw" are the defaults.
  expect(clips[0].params).toEqual({ rate: 8000, channels: 1, bits: 8, encoding: "Raw" });
  expect(clips[1].params).toEqual({ rate: 22_050, channels: 2, bits: 16, encoding: "Signed" });
});

// The first bytes decide before the name does, so the first two aren't MP4 despite their ending.
// Unknown bytes fall back to the ending in any case of letters, and "mp3" without a dot is a name
// and no ending.
test.each([
  ["\x1a\x45\xdf\xa3", "a.mp4", "video/webm"],
  ["\0\0\0\x14ftypqt  ", "a.mp4", "video/quicktime"],
  ["OggS", "a", "video/ogg"],
  ["U3D", "a", "model/u3d"],
  ["text", "Walk round.MOV", "video/quicktime"],
  ["text", "mp3", "application/octet-stream"],
])("%j called %s is %s", (start, name, type) => {
  expect(
    mediaTypeOf(
      Uint8Array.from(start, (letter) => letter.charCodeAt(0)),
      name,
    ),
  ).toBe(type);
});
