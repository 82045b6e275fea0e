// The data files that the page fetches and that come with npm packages: served in development and in tests,
// copied beside the page when it is built. Files that our own scripts made stand in public/.
import { createReadStream, existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";

const MODULES = fileURLToPath(new URL("../node_modules/", import.meta.url));

/** Folders served whole: address on the page, folder in node_modules. */
const FOLDERS = [
  ["cmaps/", "pdfjs-dist/cmaps/"],
  ["standard_fonts/", "pdfjs-dist/standard_fonts/"],
  ["wasm/", "pdfjs-dist/wasm/"],
  ["iccs/", "pdfjs-dist/iccs/"],
];

/** Families whose static faces are embedded in PDF content: start of the file names, npm package, styles. */
const UPRIGHT = { 400: "400Regular", 700: "700Bold" };
const ALL_STYLES = { ...UPRIGHT, "400i": "400Regular_Italic", "700i": "700Bold_Italic" };
const PDF_FAMILIES = [
  ["Inter", "inter", UPRIGHT],
  ["Roboto", "roboto", ALL_STYLES],
  ["OpenSans", "open-sans", ALL_STYLES],
  ["RobotoMono", "roboto-mono", ALL_STYLES],
  ["Carlito", "carlito", ALL_STYLES],
  ["Caladea", "caladea", ALL_STYLES],
  ["NotoSansJP", "noto-sans-jp", UPRIGHT],
  ["NotoSansKR", "noto-sans-kr", UPRIGHT],
  ["NotoSansSC", "noto-sans-sc", UPRIGHT],
  ["NotoSansArabic", "noto-sans-arabic", UPRIGHT],
  ["NotoSansHebrew", "noto-sans-hebrew", UPRIGHT],
];

/** Single files: address on the page, file in node_modules. */
const FILES = [
  ...PDF_FAMILIES.flatMap(([name, folder, styles]) =>
    Object.entries(styles).map(([face, style]) => [
      `fonts/pdf/${name}-${face}.ttf`,
      `@expo-google-fonts/${folder}/${style}/${name}_${style}.ttf`,
    ]),
  ),
  ...Object.entries({ 400: "Regular", 700: "Bold", "400i": "Italic", "700i": "BoldItalic" }).map(([face, style]) => [
    `fonts/pdf/LiberationSans-${face}.ttf`,
    `pdfjs-dist/standard_fonts/LiberationSans-${style}.ttf`,
  ]),
  // The handwriting of typed signatures
  ["fonts/sign/dancing.ttf", "@expo-google-fonts/dancing-script/400Regular/DancingScript_400Regular.ttf"],
  ["fonts/sign/vibes.ttf", "@expo-google-fonts/great-vibes/400Regular/GreatVibes_400Regular.ttf"],
  ["fonts/sign/caveat.ttf", "@expo-google-fonts/caveat/400Regular/Caveat_400Regular.ttf"],
  // One of the typefaces for words on a scan; the others stand in public/fonts/
  ["fonts/Nunito.woff2", "@fontsource-variable/nunito/files/nunito-latin-wght-normal.woff2"],
  ["fonts/nunito-licence.txt", "@fontsource-variable/nunito/LICENSE"],
  ["fonts/pdf/DejaVuSans-extra.ttf", "dejavu-fonts-ttf/ttf/DejaVuSans.ttf"],
  ["fonts/pdf/DejaVuSans-Bold-extra.ttf", "dejavu-fonts-ttf/ttf/DejaVuSans-Bold.ttf"],
  ...Object.entries({ "en-GB": "dictionary-en-gb", "en-US": "dictionary-en" }).flatMap(([language, folder]) => [
    [`dictionaries/${language}.aff`, `${folder}/index.aff`],
    [`dictionaries/${language}.dic`, `${folder}/index.dic`],
    [`dictionaries/${language}-licence.txt`, `${folder}/license`],
  ]),
  // Text recognition takes the one of the three cores that suits the processor.
  ["ocr/worker.min.js", "tesseract.js/dist/worker.min.js"],
  ["ocr/licence.txt", "tesseract.js/LICENSE.md"],
  ...["", "simd-", "relaxedsimd-"].map((build) => [
    `ocr/core/tesseract-core-${build}lstm.wasm.js`,
    `tesseract.js-core/tesseract-core-${build}lstm.wasm.js`,
  ]),
  ["ocr/lang/eng.traineddata.gz", "@tesseract.js-data/eng/4.0.0_best_int/eng.traineddata.gz"],
];

const OAUTH_PAGE = fileURLToPath(new URL("../src/collab/cloud/sign-in/oauth.html", import.meta.url));

export const PAGE_ASSETS = new Map([
  ...FOLDERS.flatMap(([address, folder]) =>
    existsSync(join(MODULES, folder))
      ? readdirSync(join(MODULES, folder)).map((name) => [`${address}${name}`, join(MODULES, folder, name)])
      : [],
  ),
  ...FILES.map(([address, file]) => [address, join(MODULES, file)]),
  ["samples/sample-plan.pdf", fileURLToPath(new URL("../samples/sample-plan.pdf", import.meta.url))],
  // Services send people back to /oauth, which web servers look for in one of these.
  ["oauth.html", OAUTH_PAGE],
  ["oauth/index.html", OAUTH_PAGE],
]);

const MIME_TYPES = {
  html: "text/html; charset=utf-8",
  wasm: "application/wasm",
  js: "text/javascript",
  mjs: "text/javascript",
  ttf: "font/ttf",
  woff2: "font/woff2",
};

export function pageAssets() {
  return {
    name: "page-assets",
    configureServer(server) {
      server.middlewares.use((request, response, next) => {
        const address = decodeURIComponent((request.url ?? "").split("?")[0].slice(1));
        const file = PAGE_ASSETS.get(address) ?? PAGE_ASSETS.get(`${address}.html`);
        if (!file) return next();
        response.setHeader("Content-Type", MIME_TYPES[basename(file).split(".").pop()] ?? "application/octet-stream");
        response.setHeader("Content-Length", statSync(file).size);
        createReadStream(file).pipe(response);
      });
    },
    generateBundle() {
      if (this.environment.config.build.ssr) return;
      for (const [fileName, file] of PAGE_ASSETS)
        this.emitFile({ type: "asset", fileName, source: readFileSync(file) });
    },
  };
}
