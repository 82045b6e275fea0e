/*
 * Checks what files leaving the application contain, using programs that are not part of it. A
 * development server and a headless browser run sendEveryWay twice, on a plain sheet and on an
 * encrypted one, and both results are kept for the tests. Files of the plain run are searched for
 * marker words or marker colours and compared with TABLE. Files of the encrypted run are checked
 * for still being encrypted. The helpers write to one temporary folder under fixed names, which
 * works because each finishes its reading before the next file is written.
 */
import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { unzipSync } from "fflate";
import { chromium } from "playwright-core";
import { createServer } from "vite";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { chromiumPath, findProgram } from "../../../scripts/programs.mjs";
import type { SentFile } from "./testWaysOut";

const ROOT = join(import.meta.dirname, "..", "..", "..");
/**
 * Latin with diacritics, Cyrillic and Chinese characters. The trait "names" is given only if all
 * three are found, so losing one script fails the row.
 */
const NAMES = ["Łódź", "Привет", "平面図"];

/** A sheet with a layer of prices. */
const PLAN = testPdf(
  {
    3: testPage(
      "/MediaBox [0 0 400 300] /Contents 4 0 R /Resources << /Font << /F 5 0 R >> /Properties << /L 6 0 R >> >>",
    ),
    4: testStream(
      "BT /F 12 Tf 20 20 Td (Plan) Tj ET /OC /L BDC 0 1 0 rg 200 10 90 30 re f BT 0 g /F 12 Tf 210 20 Td (PRICE6) Tj ET EMC",
    ),
    5: "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >>",
    6: "<< /Type /OCG /Name (Prices) >>",
  },
  "/OCProperties << /OCGs [6 0 R] /D << /Order [6 0 R] >> >>",
);

/** What a picture shows, by the colour of its ground. */
const COLOURS = {
  names: [255, 255, 0],
  INTERNAL7: [255, 0, 255],
  SCREENONLY8: [0, 255, 255],
  SECRET9: [255, 128, 0],
  PRICE6: [0, 255, 0],
} as const;

/**
 * Chooses how a file is read: "picture" by its colours, the other two by their text.
 */
type Kind = "pdf" | "text" | "picture";
/**
 * The markers that may appear in a file. The others, such as SECRET9, have no place in the table,
 * so finding one fails the row.
 */
type Trait = "names" | "SCREENONLY8";

/**
 * Every way out, and what goes with it of a text in three languages and of a markup that isn't to be printed. A markup on a
 * hidden layer, a layer of the PDF that is hidden, and what was redacted or deleted never go out.
 */
const TABLE: readonly (readonly [way: string, kind: Kind, shown: readonly Trait[]])[] = [
  ["PDF with markups", "pdf", ["names", "SCREENONLY8"]],
  ["docx", "text", ["names", "SCREENONLY8"]],
  ["xlsx", "text", ["names", "SCREENONLY8"]],
  ["txt", "text", ["names", "SCREENONLY8"]],
  ["rtf", "text", ["names", "SCREENONLY8"]],
  ["html", "text", ["names", "SCREENONLY8"]],
  ["pptx", "picture", ["names", "SCREENONLY8"]],
  ["png", "picture", ["names", "SCREENONLY8"]],
  ["jpeg", "picture", ["names", "SCREENONLY8"]],
  ["picture", "picture", ["names", "SCREENONLY8"]],
  ["picture without markups", "picture", []],
  ["PostScript of lines", "picture", ["names"]],
  ["PostScript of pixels", "picture", ["names"]],
  ["light copy", "pdf", ["names", "SCREENONLY8"]],
  ["protected copy", "pdf", ["names", "SCREENONLY8"]],
  ["split copy", "pdf", ["names", "SCREENONLY8"]],
  ["copies by discipline", "pdf", ["names", "SCREENONLY8"]],
  ["snip", "picture", ["names", "SCREENONLY8"]],
  ["signing request", "pdf", ["names", "SCREENONLY8"]],
  ["drawing of a session", "pdf", ["names", "SCREENONLY8"]],
  ["comparison report", "pdf", ["names", "SCREENONLY8"]],
  ["table of a page", "text", []],
  ["extracted page", "pdf", ["names", "SCREENONLY8"]],
  ["printed PDF", "pdf", ["names"]],
  ["markups summary", "pdf", ["names", "SCREENONLY8"]],
  ["markups CSV", "text", ["names", "SCREENONLY8"]],
  ["markups XML", "text", ["names", "SCREENONLY8"]],
  ["markups XFDF", "text", ["names", "SCREENONLY8"]],
];

/** Where no markup was asked for, and where the dialog tells. */
const UNTOLD: readonly string[] = [
  "picture without markups",
  "light copy",
  "snip",
  "comparison report",
  "table of a page",
];
/** These aren't made of a protected drawing. */
const REFUSED: readonly string[] = ["signing request", "drawing of a session"];

const PROGRAMS = ["pdftotext", "qpdf", "mutool", "gs"];
/**
 * Filled while the module loads, because the suite's title and its skipping are settled before any
 * hook runs.
 */
const missing = PROGRAMS.filter((name) => !findProgram(name));
if (!chromiumPath()) missing.push("chromium");

describe.skipIf(missing.length > 0)(
  `what leaves the application (needs ${missing.join(", ") || "nothing more"})`,
  () => {
    const folder = mkdtempSync(join(tmpdir(), "ways-out-"));
    let plain: readonly SentFile[] = [];
    let guarded: readonly SentFile[] = [];

    beforeAll(async () => {
      const server = await createServer({
        root: ROOT,
        configFile: join(ROOT, "vite.config.ts"),
        logLevel: "error",
        cacheDir: join(ROOT, "node_modules", ".vite-ways-out"),
        optimizeDeps: { entries: ["src/ui/export/testWaysOut.ts"] },
        server: { port: 0, hmr: false, watch: null },
      });
      await server.listen();
      const browser = await chromium.launch({ executablePath: chromiumPath() });
      // A new page for each drawing, because sendEveryWay replaces the link click and fetch of its
      // page for good.
      const sendAll = async (file: Uint8Array) => {
        const page = await browser.newPage();
        await page.goto(`${server.resolvedUrls!.local[0]}bench/empty.html`);
        // Base64 has no quotes or backslashes, so it can stand inside the quoted string of the
        // script below.
        const file64 = Buffer.from(file).toString("base64");
        // As a text: the test's own imports are rewritten.
        return page.evaluate(
          `import("/src/ui/export/testWaysOut.ts").then((ways) => ways.sendEveryWay("${file64}"))`,
        ) as Promise<SentFile[]>;
      };
      // Browser and server are closed even if a run fails; otherwise they could keep the test
      // process alive.
      try {
        plain = await sendAll(PLAN);
        guarded = await sendAll(locked(PLAN));
      } finally {
        await browser.close();
        await server.close();
      }
    }, 400_000);
    afterAll(() => rmSync(folder, { recursive: true }));

    // Encrypts with a 256-bit key and the owner password "owner", the same one that the way
    // "unprotected copy" hands over to lift the protection.
    function locked(bytes: Uint8Array): Uint8Array {
      const path = join(folder, "locked.pdf");
      writeFileSync(join(folder, "plan.pdf"), bytes);
      run("qpdf", ["--encrypt", "", "owner", "256", "--", join(folder, "plan.pdf"), path]);
      return run("cat", [path]);
    }

    function run(program: string, args: readonly string[], input?: Uint8Array): Buffer {
      // The limit is 2 ** 28 bytes, or 256 MiB. Node's default of 1 MiB is soon passed by an
      // uncompressed bitmap, and the program would be stopped midway.
      return spawnSync(program, args, { input, maxBuffer: 2 ** 28 }).stdout;
    }

    test.each(TABLE)("%s", (way, kind, shown) => {
      const files = plain.filter((file) => file.way === way);
      expect(files.length).toBeGreaterThan(0);
      // The first file stands for its way; further ones, such as the other pages of a split, are
      // only counted.
      const bytes = Buffer.from(files[0].bytes, "base64");
      const seen = kind === "picture" ? coloursIn(bytes, files[0].name) : textsIn(bytes, files[0].name);
      // Both sides are sorted, and equality works in both directions: a missing trait fails, and
      // so does a marker that should have stayed behind.
      expect(seen).toEqual([...shown].sort());
      // The one hidden markup is the box on the layer "Internal". The second wording is for ways
      // that speak of a copy.
      if (!UNTOLD.includes(way)) expect(files[0].told).toMatch(/1 hidden markup left out(?: of the copy)?\./);
      // Whoever gets a copy with its layers can show them all.
      const hasLayers = /cop(?:y|ies)|extracted|PDF with|signing|session/.test(way) && !UNTOLD.includes(way);
      // "split copy" and "extracted page" match the pattern and must mention the layer, while
      // "docx" and "printed PDF" must not.
      expect(files[0].told.includes("1 hidden layer is in the file and can be shown again.")).toBe(hasLayers);
    });

    test("copies of a protected drawing are protected, unless they are to be free", () => {
      // Looks inside zips as well, and keeps what ends in .pdf, each paired with the way that it
      // came from.
      const pdfs = guarded.flatMap(({ way, name, bytes }) => {
        const data = Buffer.from(bytes, "base64");
        const files = name.endsWith(".zip") ? Object.entries(unzipSync(data)) : [[name, data] as const];
        const inside = files.flatMap(([path, file]) => (path.endsWith(".pdf") ? [file] : []));
        return inside.map((pdf) => [way, isLocked(pdf)] as const);
      });
      const ways = TABLE.filter(([way, kind]) => kind === "pdf" && !REFUSED.includes(way)).map(([way]) => way);
      // Comparing whole objects also catches a PDF from a way that should have been refused, since
      // its key would be one too many. Where a way gives several PDFs, the last one decides.
      expect(Object.fromEntries(pdfs)).toEqual({
        ...Object.fromEntries(ways.map((way) => [way, true])),
        "unprotected copy": false,
      });
    });

    function isLocked(pdf: Uint8Array): boolean {
      const path = join(folder, "copy.pdf");
      writeFileSync(path, pdf);
      // qpdf answers through its exit status, where 0 means encrypted.
      return spawnSync("qpdf", ["--is-encrypted", path]).status === 0;
    }

    /** What other programs read in a file; of a PDF also what stands in its objects, seen or not. */
    function textsIn(bytes: Uint8Array, name: string): string[] {
      // Office files are zips of XML, so their parts are read one by one. Other files are treated
      // as a single part.
      const files = /\.(?:docx|xlsx|zip)$/.test(name) ? Object.entries(unzipSync(bytes)) : [[name, bytes] as const];
      const text = files
        .map(([inner, data]) => (inner.endsWith(".pdf") ? pdfText(data) : plainText(data, name)))
        .join("\n");
      const found = ["INTERNAL7", "SCREENONLY8", "SECRET9", "PRICE6", "DELETED5"].filter((word) => text.includes(word));
      return [...found, ...(NAMES.every((word) => text.includes(word)) ? ["names"] : [])].sort();
    }

    function pdfText(pdf: Uint8Array): string {
      const path = join(folder, "text.pdf");
      writeFileSync(path, pdf);
      // "key" is the opening password that the protected copy is given. The text read here is what
      // a viewer would show.
      const shown = run("pdftotext", ["-upw", "key", path, "-"]).toString();
      // Decrypts, unpacks streams and writes objects out singly, so that strings left in the file
      // can be found as bytes.
      const objects = run("qpdf", ["--password=key", "--decrypt", "--qdf", "--object-streams=disable", path, "-"]);
      // PRICE6 is left out of this search because a copy may keep the hidden layer in the file. It
      // still counts if it turns up in the shown text.
      const hidden = ["INTERNAL7", "SECRET9", "DELETED5"].filter((word) => {
        // PDF strings may be in big-endian UTF-16, plain or written as hex. The "S" of SECRET9 is
        // then 00 53, or the characters "0053".
        const wide = Buffer.from(word, "utf16le").swap16();
        return [Buffer.from(word), wide, Buffer.from(wide.toString("hex"))].some((form) => objects.includes(form));
      });
      return [shown, ...hidden].join("\n");
    }

    function plainText(data: Uint8Array, name: string): string {
      const text = new TextDecoder().decode(data);
      // Removing the tags joins words that the markup splits into runs, so "INTER</t><t>NAL7" is
      // found as INTERNAL7.
      if (!name.endsWith(".rtf")) return text.replace(/<[^>]*>/g, "");
      // RTF writes UTF-16 units as signed numbers. The character 面 is 38754 and appears as -26782;
      // the mask brings it back to 38754. The question mark after it is a substitute for old
      // readers and is dropped.
      return text.replace(/\\u(-?\d+)\??/g, (_, code) => String.fromCharCode(Number(code) & 0xffff));
    }

    function coloursIn(bytes: Uint8Array, name: string): string[] {
      const packed = name.endsWith(".pptx") ? Object.entries(unzipSync(bytes)) : [[name, bytes] as const];
      const [file, picture] = packed.find(([path]) => /\.(?:png|jpe?g|ps)$/.test(path))!;
      const pixels = pixelsOf(picture, file);
      // JPEG shifts colours a little, so each channel may be off by up to 39. The nearest two
      // grounds, yellow and orange, differ by 127 in green and can't be confused.
      const isNear = (at: number, colour: readonly number[]) =>
        colour.every((value, channel) => Math.abs(pixels[at + channel] - value) < 40);
      const counts = Object.entries(COLOURS).map(([trait, colour]) => {
        let count = 0;
        for (let at = 0; at + 2 < pixels.length; at += 3) if (isNear(at, colour)) count++;
        return [trait, count] as const;
      });
      // A few stray pixels don't count. At one pixel per point a text box covers about 300 × 24 =
      // 7200 and the ground of the price 90 × 30 = 2700, well above 200.
      return counts.flatMap(([trait, count]) => (count > 200 ? [trait] : [])).sort();
    }

    /** Three samples for each. */
    function pixelsOf(data: Uint8Array, name: string): Uint8Array {
      // Drops folders and keeps the extension, so "ppt/media/image1.png" becomes "picture.png" and
      // lands directly in the folder.
      const path = join(folder, name.replace(/.*\./, "picture."));
      writeFileSync(path, data);
      const bitmap = name.endsWith(".ps")
        ? run("gs", ["-q", "-dSAFER", "-dBATCH", "-dNOPAUSE", "-sDEVICE=ppmraw", "-r72", "-sOutputFile=-", path])
        : run("mutool", ["draw", "-q", "-F", "ppm", "-o", "-", path]);
      // The header is text and the samples follow it directly. "P6 400 300 255" with its four
      // separators is 15 bytes, and in latin1 a character is a byte, so its length is the offset
      // of the first sample. One comment line after P6 is allowed for.
      const [head] = /^P6\s(?:#.*\n)?\d+\s\d+\s\d+\s/.exec(bitmap.toString("latin1", 0, 200))!;
      return bitmap.subarray(head.length);
    }
  },
);
