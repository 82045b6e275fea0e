// Cuts the faces that draw CJK text of files without its fonts out of Noto Sans CJK: one for each region, with the
// characters of its collection and their vertical forms.
// Needs Debian's fonts-noto-cjk and libharfbuzz-bin. Run it from anywhere: node scripts/data/makeCjkFaces.mjs
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { runnerImport } from "vite";
import { ROOT } from "../setup.mjs";

const COLLECTION = "/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc";
const PACKAGE_LICENCES = "/usr/share/doc/fonts-noto-cjk/copyright";
const CMAPS = join(ROOT, "node_modules/pdfjs-dist/cmaps");
const TARGET = join(ROOT, "public/fonts/cjk");

/** The face's number in the font collection, the character collection and its CMap with the most characters. */
const FACES = {
  "NotoSansJP-Regular.otf": [0, "Japan1", "UniJIS-UTF16-H"],
  "NotoSansKR-Regular.otf": [1, "Korea1", "UniKS-UTF16-H"],
  "NotoSansSC-Regular.otf": [2, "GB1", "UniGB-UTF16-H"],
  "NotoSansTC-Regular.otf": [3, "CNS1", "UniCNS-UTF16-H"],
};

const { module: cmaps } = await runnerImport(join(ROOT, "packages/fonts/src/pdf-fonts/cmaps/cmapFiles.ts"), {
  root: ROOT,
  resolve: { tsconfigPaths: true },
});

function registered(name) {
  cmaps.addCMapFile(name, readFileSync(join(CMAPS, `${name}.bcmap`)));
  return name;
}

function charactersOf(ordering, cmapName) {
  registered(`Adobe-${ordering}-UCS2`);
  const stood = cmaps.orderingUnicodeMap(ordering).values();
  const encoded = cmaps.predefinedCMap(registered(cmapName)).cids.keys();
  const isCharacter = (code) => code >= 0x20 && (code < 0xd800 || code > 0xdfff);
  return [...new Set([...stood, ...encoded])].filter(isCharacter).sort((a, b) => a - b);
}

/** The OFL as the package gives it: indented by a blank, with a dot in each empty line. */
function licence() {
  const text = readFileSync(PACKAGE_LICENCES, "utf8")
    .split(/^License: SIL-1\.1\n(?= )/m)[1]
    .split("\n\n")[0];
  return text.replace(/^ \.?/gm, "").trim();
}

mkdirSync(TARGET, { recursive: true });
const scratch = mkdtempSync(join(tmpdir(), "cjk-faces-"));
for (const [file, [index, ordering, cmapName]] of Object.entries(FACES)) {
  const characters = join(scratch, `${ordering}.txt`);
  writeFileSync(
    characters,
    charactersOf(ordering, cmapName)
      .map((code) => code.toString(16))
      .join("\n"),
  );
  execFileSync("hb-subset", [
    `--face-index=${index}`,
    `--unicodes-file=${characters}`,
    "--layout-features=vert,vrt2",
    "--no-hinting",
    `--output-file=${join(TARGET, file)}`,
    COLLECTION,
  ]);
}
rmSync(scratch, { recursive: true });
writeFileSync(
  join(TARGET, "NotoSansCJK-licence.txt"),
  `Copyright 2014-2021 Adobe (http://www.adobe.com/)\n\n${licence()}\n`,
);
