import { createHash } from "node:crypto";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, relative, resolve, sep } from "node:path";
import { fileURLToPath } from "node:url";
import { build, type Plugin } from "vite";

const WORKER = fileURLToPath(new URL("./worker.ts", import.meta.url));
const WORKER_FILE = "service-worker.js";

/** What is kept, by address on the page. The rest is fetched when it is needed: sample, and data of other languages. */
const KEPT =
  /^(?:index\.html|oauth\.html|favicon\.svg|(?:assets|cmaps|standard_fonts|wasm|iccs|fonts|geo|dictionaries)\/.*|ocr\/(?:.*\.js|lang\/eng\..*))$/;
/** The fonts of Chinese, Japanese and Korean are larger than all the rest; their licences go along. */
const CJK_FONT = /^fonts\/.*(?:CJK|JP|KR|SC|TC)[^/]*\.(?:otf|ttf|woff2)$/;

export function isKeptOffline(file: string): boolean {
  return KEPT.test(file) && !CJK_FONT.test(file);
}

/** Writes the service worker of a build beside its files, once they are all there. */
export function serviceWorker(): Plugin {
  let folder = "";
  return {
    name: "service-worker",
    apply: "build",
    configResolved({ root, build: { outDir } }) {
      folder = resolve(root, outDir);
    },
    async writeBundle() {
      const files = filesIn(folder).filter(isKeptOffline);
      const code = await workerCode({
        BUILD_VERSION: JSON.stringify(versionOf(folder, files)),
        BUILD_FILES: JSON.stringify(["./", ...files]),
      });
      writeFileSync(join(folder, WORKER_FILE), code);
    },
  };
}

function filesIn(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)).split(sep).join("/"))
    .sort();
}

/** 16 hexadecimal digits that change with any file. */
function versionOf(folder: string, files: readonly string[]): string {
  const hash = createHash("sha256");
  for (const file of files) hash.update(`${file}\n`).update(readFileSync(join(folder, file)));
  return hash.digest("hex").slice(0, 16);
}

async function workerCode(define: Readonly<Record<string, string>>): Promise<string> {
  const result = await build({
    configFile: false,
    publicDir: false,
    logLevel: "warn",
    define,
    build: {
      write: false,
      lib: { entry: WORKER, formats: ["iife"], name: "worker" },
      rolldownOptions: { output: { codeSplitting: false } },
    },
  });
  const [{ output }] = [result].flat() as { output: { code?: string }[] }[];
  return output[0]!.code!;
}
