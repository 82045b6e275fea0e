// How the page's code is cut into files. The bundler would make hundreds of small ones of what the first picture needs,
// which take longer to fetch than all of it.
import { fileURLToPath } from "node:url";

/** Each file with the modules that ask for it: it holds all that they import at once, and that no earlier file has. */
const FILES = {
  start: ["src/main.tsx"],
  drawing: ["src/adapter/documents/lifecycle/bytesAhead.ts"],
  application: ["src/ui/shell/start/startPage.tsx", "packages/viewer/src/document/widgets/index.ts"],
  documents: [
    "packages/annotations/src/pdf/reading/index.ts",
    "src/adapter/documents/saving/appending.ts",
    "src/adapter/documents/saving/wholeFiles.ts",
  ],
};

/** For the bundler's option `codeSplitting`. */
export function pageChunks() {
  let files = null;
  const groups = Object.keys(FILES).map((file, index, all) => ({
    debugName: file,
    priority: all.length - index,
    name(id, modules) {
      files ??= filesByModule(modules);
      return files.get(id) === file ? file : null;
    },
  }));
  return { groups };
}

function filesByModule(modules) {
  const files = new Map();
  for (const [file, entries] of Object.entries(FILES)) {
    const waiting = entries.map((path) => fileURLToPath(new URL(`../${path}`, import.meta.url)));
    for (let id = waiting.pop(); id !== undefined; id = waiting.pop()) {
      if (files.has(id)) continue;
      files.set(id, file);
      waiting.push(...(modules.getModuleInfo(id)?.importedIds ?? []));
    }
  }
  return files;
}

/** The files that the first drawing needs are asked for with the page itself. They are compiled when they are used. */
const FETCHED_AT_ONCE = ["drawing", "pdf"];

export function fetchChunksAtOnce() {
  return {
    name: "fetch-chunks-at-once",
    transformIndexHtml: {
      order: "post",
      handler(_, { bundle = {} }) {
        const chunks = Object.values(bundle).filter(
          ({ name, type }) => type === "chunk" && FETCHED_AT_ONCE.includes(name),
        );
        return chunks.map(({ fileName }) => ({
          tag: "link",
          attrs: { rel: "preload", as: "script", crossorigin: true, href: `/${fileName}` },
          injectTo: "head",
        }));
      },
    },
  };
}
