import type { CjkRegion } from "./cjkRegions";
import type { CjkFontTraits } from "./pageCjkFonts";

/**
 * The families that the page itself draws with, in its interface and in markups: a file must not change their look.
 * A family that the page starts to use belongs here too.
 */
const PAGE_FAMILIES: ReadonlySet<string> = new Set(
  [
    ["Inter", "Inter Variable", "Roboto", "Open Sans", "Nunito", "Roboto Mono", "Carlito", "Caladea"],
    ["Noto Sans Arabic", "Noto Sans Hebrew", "Noto Sans JP", "Noto Sans KR", "Noto Sans SC"],
    ["QV Sign Dancing", "QV Sign Vibes", "QV Sign Caveat"],
    ["Helvetica", "Arial", "Liberation Sans", "Nimbus Sans", "Nimbus Sans L", "Calibri"],
    ["Times", "Times New Roman", "Liberation Serif", "Nimbus Roman", "Nimbus Roman No9 L", "Cambria"],
    ["Courier", "Courier New", "Liberation Mono", "Nimbus Mono PS", "Nimbus Mono L"],
  ]
    .flat()
    .map((family) => family.toLowerCase()),
);

/** All in one folder. */
export const CJK_FACE_FILES: Readonly<Record<CjkRegion, string>> = {
  jp: "NotoSansJP-Regular.otf",
  sc: "NotoSansSC-Regular.otf",
  tc: "NotoSansTC-Regular.otf",
  kr: "NotoSansKR-Regular.otf",
};

const MAX_FACE_BYTES = 16_777_216;

/** How faces get into a page. Neither of the two fails. */
export interface FaceLoader {
  /** Null when the file can't be had. */
  readonly fetchFace: (address: string) => Promise<Uint8Array | null>;
  /** False when the face can't be added. */
  readonly addFace: (family: string, bytes: Uint8Array) => Promise<boolean>;
}

/** Loads faces into this page's fonts; null where there is no page. */
function pageFaceLoader(): FaceLoader | null {
  const { document, FontFace, fetch } = globalThis;
  if (!document?.fonts || !FontFace || !fetch) return null;
  return {
    async fetchFace(address) {
      try {
        const response = await fetch(address);
        const bytes = response.ok ? new Uint8Array(await response.arrayBuffer()) : new Uint8Array(0);
        return bytes.length > 0 && bytes.length <= MAX_FACE_BYTES ? bytes : null;
      } catch {
        return null;
      }
    },
    async addFace(family, bytes) {
      try {
        document.fonts.add(await new FontFace(family, bytes as Uint8Array<ArrayBuffer>).load());
        return true;
      } catch {
        return false;
      }
    },
  };
}

/** The bytes by the face's address, and whether each face is in place by address and family. */
const fetches = new Map<string, Promise<Uint8Array | null>>();
const additions = new Map<string, Promise<boolean>>();

/** One running or finished operation for all callers; forgotten when it fails, so that a later call tries again. */
async function shared<T>(operations: Map<string, Promise<T>>, key: string, start: () => Promise<T>): Promise<T> {
  const operation = operations.get(key) ?? start();
  operations.set(key, operation);
  const result = await operation;
  if (!result && operations.get(key) === operation) operations.delete(key);
  return result;
}

/**
 * Puts a face for each font into the page, under the names that the font has in its file; true when all are in place.
 * Names that the page's own text uses are left alone.
 */
export async function loadCjkFallbackFaces(
  fonts: readonly CjkFontTraits[],
  folder: string,
  loader: FaceLoader | null = pageFaceLoader(),
): Promise<boolean> {
  if (fonts.length === 0 || !loader || !/^(https?:|blob:|app:|\/)/.test(folder)) return false;
  let isComplete = true;
  for (const region of new Set(fonts.map((font) => font.region))) {
    const address = folder + CJK_FACE_FILES[region];
    const bytes = await shared(fetches, address, () => loader.fetchFace(address));
    if (!bytes) {
      isComplete = false;
      continue;
    }
    const families = new Set(fonts.filter((font) => font.region === region).flatMap((font) => font.families));
    for (const family of families) {
      if (isPageFamily(family)) continue;
      const isAdded = await shared(additions, `${address}|${family}`, () => loader.addFace(family, bytes));
      isComplete &&= isAdded;
    }
  }
  return isComplete;
}

/** The folder of the faces, which stands beside that of the CMaps. */
export function cjkFaceFolder(cmapFolder: string): string | null {
  return cmapFolder.endsWith("/cmaps/") ? cmapFolder.replace(/cmaps\/$/, "fonts/cjk/") : null;
}

/** Families are compared as style sheets do, without regard to case. */
function isPageFamily(family: string): boolean {
  return PAGE_FAMILIES.has(family.toLowerCase());
}
