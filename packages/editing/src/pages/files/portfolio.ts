/** Portfolios: a cover that carries files, which readers show as a list with folders. */

import { dictEntry, entryOf, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, PDFDocument, PDFName, type PDFRef, PDFStream, textString } from "@quorvel/pdf/library/pdfLibrary";
import { textEntry } from "../frame/dictionaryEntries";
import { loadPdf, savePdf } from "../frame/loadAndSavePdf";
import { ObjectCopier } from "../frame/objectCopier";
import { PagesError } from "../frame/pagesError";
import { setPages } from "../frame/pageTree";
import { fileSpecificationPath } from "../navigation/destinations/remapLinks";
import { baseName, isDeviceName } from "../navigation/named-destinations/fileNames";
import { drawnPage, StandardFont, textOperators } from "../output/pageDrawing";
import { carryOptionalContent } from "../sequence/apply-plan/carriedLayers";
import { cleanAttachmentName } from "./attachments/attachmentNames";
import { EmbeddedFiles } from "./attachments/embeddedFiles";
import { embedFile, type FileToAttach } from "./attachments/fileSpecifications";

/**
 * What a new portfolio may hold. The error messages below repeat several of these numbers in
 * words, so both have to change together.
 */
export const PORTFOLIO_LIMITS = {
  files: 50,
  eachBytes: 26_214_400,
  totalBytes: 104_857_600,
  nameChars: 120,
  folders: 50,
  folderDepth: 8,
} as const;

export interface PortfolioFile extends Omit<FileToAttach, "description"> {
  /** The names of its folders with slashes between them. */
  readonly folder?: string;
}

export interface PortfolioOptions {
  /** A PDF whose pages become the cover. */
  readonly cover?: Uint8Array;
  readonly title?: string;
}

export interface PortfolioEntry {
  /**
   * The name under which the file is embedded, with the folder's number in front if it has one.
   * Reordering and renaming find the file by it.
   */
  readonly key: string;
  readonly name: string;
  /**
   * The file's own number if it has one, else its place in the sorted list, counted from 1.
   */
  readonly order: number;
  /** In bytes. */
  readonly size: number | null;
  /** The names of its folders with "/" between them; empty at the top. */
  readonly folder: string;
}

/** What is read of portfolios that other programs made. */
const READ_LIMITS = { folders: 1000, folderDepth: 32, files: 200 } as const;
/** Behind all files that have an order of their own. */
const NO_ORDER = 1_000_000;
/**
 * Upper end of the range of folder numbers that are declared free for later use.
 */
const LAST_ID = 2_147_483_647;

const SHOWN_NAME_CHARACTERS = 60;
const MAX_TITLE_CHARACTERS = 100;

/**
 * Control characters, marks that change the writing direction and could make a name look like
 * another one, and the colon.
 */
const UNSEEN = /[\p{Cc}\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069:]/gu;

/**
 * Splits at both kinds of slash and drops parts that are empty after cleaning, so "a//b" has two
 * levels. Device names get an underscore: "con/x.txt" gives "_con" and "x.txt".
 */
export function folderParts(path: string): string[] {
  return path
    .split(/[/\\]/)
    .map((part) => {
      const name = part.replace(UNSEEN, "").trim().slice(0, PORTFOLIO_LIMITS.nameChars);
      // Comes after the cut to the greatest length, since the cut itself can leave a dot or a
      // space at the end.
      return name.replace(/[. ]+$/, "");
    })
    .filter((name) => name !== "")
    .map((name) => (isDeviceName(name) ? `_${name}` : name));
}

export async function createPortfolio(
  files: readonly PortfolioFile[],
  { cover, title = "" }: PortfolioOptions = {},
): Promise<{ readonly bytes: Uint8Array; readonly keys: readonly string[] }> {
  if (files.length === 0) throw new PagesError("range", "Choose at least one file for the portfolio.");
  if (files.length > PORTFOLIO_LIMITS.files) throw new PagesError("size", "A portfolio takes at most 50 files.");
  // One path for each file, in the same order, because prefixOf is asked by the file's index. Too
  // many or too deep folders are refused here, before a document is built.
  const folders = new Folders(files.map(({ folder = "" }) => folderParts(folder)));
  checkSizes(files, cover);
  const document = await (cover ? coverOf(cover) : plainCover(files.length));
  const { catalog, context } = document;
  // Only characters from the space to the tilde stay, so "Plän" becomes "Pln". If nothing is left,
  // no title is set.
  const shownTitle = title
    .replace(/[^ -~]/g, "")
    .trim()
    .slice(0, MAX_TITLE_CHARACTERS);
  if (shownTitle) document.setTitle(shownTitle);
  const embedded = new EmbeddedFiles(document);
  const keys = files.map((file, index) => {
    const name = embedded.freeKey(nameInPortfolio(file.name));
    const specification = embedFile(document, name, file);
    setOrder(document, context.lookup(specification, PDFDict), index);
    // Has to happen before the next file asks for a free key; otherwise two files called "a.txt"
    // would both get that name.
    embedded.add(name, specification);
    return name;
  });
  // The folder numbers are added once all names are settled. Names are therefore unique across
  // folders too, and the name in the specification stays without a number.
  const finalKeys = keys.map((key, index) => folders.prefixOf(index) + key);
  embedded.rename(new Map(keys.map((key, index) => [key, finalKeys[index]])));
  // Follows the renaming, so that the keys with their folder numbers are what is written.
  embedded.write();
  catalog.set(PDFName.of("Collection"), collection(document, folders));
  return { bytes: await savePdf(document), keys: finalKeys };
}

function checkSizes(files: readonly PortfolioFile[], cover: Uint8Array | undefined): void {
  const large = files.find(({ data }) => data.length > PORTFOLIO_LIMITS.eachBytes);
  if (large) {
    const name = baseName(large.name).slice(0, SHOWN_NAME_CHARACTERS);
    throw new PagesError("size", `${name} is too large: over 25 MB.`);
  }
  // The cover has a limit of its own and isn't part of this sum. A total of exactly the limit
  // still passes.
  if (files.reduce((total, { data }) => total + data.length, 0) > PORTFOLIO_LIMITS.totalBytes) {
    throw new PagesError("size", "The files are too large together: over 100 MB.");
  }
  if (cover && cover.length > PORTFOLIO_LIMITS.eachBytes) {
    throw new PagesError("size", "The cover is too large: over 25 MB.");
  }
}

/** Keys that begin with a number in angle brackets belong to folders. */
function nameInPortfolio(path: string): string {
  // A name such as "<9>a.txt" would otherwise put the file into folder 9. Several such beginnings
  // are removed together, and a name that has nothing else becomes "attachment".
  const name = baseName(path.trim()).replace(/^(\s*<[^>]*>)+\s*/, "");
  return name.slice(0, PORTFOLIO_LIMITS.nameChars) || "attachment";
}

async function coverOf(cover: Uint8Array): Promise<PDFDocument> {
  const source = await loadPdf(cover);
  const pages = source.getPages();
  if (pages.length === 0) throw new PagesError("range", "The cover PDF has no pages.");
  // Removed from the loaded source before the pages are copied, so the copies never have links,
  // form fields or page actions.
  for (const { node } of pages) for (const key of ["Annots", "AA"]) node.delete(PDFName.of(key));
  const document = await PDFDocument.create({ updateMetadata: false });
  const copier = new ObjectCopier(source, document, pages.keys());
  setPages(
    document,
    pages.map((_, index) => copier.copyPage(index)),
  );
  carryOptionalContent(document, source, copier, "");
  return document;
}

async function plainCover(fileCount: number): Promise<PDFDocument> {
  const document = await PDFDocument.create({ updateMetadata: false });
  const font = new StandardFont(document, "Helvetica");
  const lines = [
    { text: "PDF portfolio", y: 130, size: 20 },
    {
      text: fileCount === 1 ? "1 file is carried in this PDF." : `${fileCount} files are carried in this PDF.`,
      y: 100,
    },
    { text: "Open the portfolio list in a reader that shows them.", y: 84 },
  ];
  const drawn = lines.map(({ text, y, size = 11 }) =>
    textOperators({ text, font, fontName: "Text", size, colour: [0, 0, 0], x: 24, y }),
  );
  // The key must be the fontName given to textOperators, because the operators name the font by
  // it.
  const resources = { Font: { Text: font.ref } };
  setPages(document, [drawnPage(document, { width: 300, height: 200 }, drawn.join("\n"), resources)]);
  return document;
}

/** Other columns of the list keep their values. */
function setOrder({ context }: PDFDocument, specification: PDFDict, index: number): void {
  // The clone gives the specification an item of its own, so that two specifications sharing one
  // don't overwrite each other's order.
  const item = dictEntry(specification, "CI")?.clone() ?? context.obj({ Type: "CollectionItem" });
  item.set(PDFName.of("Order"), context.obj(index + 1));
  specification.set(PDFName.of("CI"), item);
}

/**
 * The name "Order" ties three things together: the column in the schema, the key that it is sorted
 * by and the entry that setOrder writes. They have to agree.
 */
function collection(document: PDFDocument, folders: Folders): PDFDict {
  // Readers fill columns of subtype "F" and "Size" from the file itself; only "N" takes its value
  // from the file's collection item.
  const field = (subtype: string, name: string, order: number) => ({
    Type: "CollectionField",
    Subtype: subtype,
    N: textString(name),
    O: order,
  });
  return document.context.obj({
    Type: "Collection",
    Schema: {
      Type: "CollectionSchema",
      Name: field("F", "Name", 0),
      Size: field("Size", "Size", 1),
      Order: field("N", "Order", 2),
    },
    View: "D",
    Sort: { Type: "CollectionSort", S: "Order", A: true },
    Folders: folders.write(document),
  });
}

/** The folders of a new portfolio, numbered from 1 as they first appear. */
class Folders {
  /**
   * Full path to number. The order of insertion matters: a folder always comes after its parent,
   * and write depends on that.
   */
  readonly #ids = new Map<string, number>();

  /** One list of folder names for each file. */
  constructor(private readonly paths: readonly (readonly string[])[]) {
    if (paths.some((path) => path.length > PORTFOLIO_LIMITS.folderDepth)) {
      throw new PagesError("range", "A portfolio folder can be at most 8 levels deep.");
    }
    for (const path of paths) {
      // Enters the folders above first, even if no file lies directly in them: "A/B" and then
      // "A/C" give A 1, A/B 2 and A/C 3.
      for (const [depth] of path.entries()) {
        const folder = path.slice(0, depth + 1).join("/");
        if (!this.#ids.has(folder)) this.#ids.set(folder, this.#ids.size + 1);
      }
    }
    if (this.#ids.size > PORTFOLIO_LIMITS.folders) {
      throw new PagesError("range", "A portfolio takes at most 50 folders.");
    }
  }

  /** What the key of a file begins with. */
  prefixOf(file: number): string {
    // The path of a file at the top is empty and never in the map, so its key gets no number.
    const id = this.#ids.get(this.paths[file].join("/"));
    return id === undefined ? "" : `<${id}>`;
  }

  /**
   * Links the folders as readers expect: a parent points to its first child, and that child to its
   * next sibling. For A, A/B and A/C the root has child A, A has child B, and B has next C.
   */
  write({ context }: PDFDocument): PDFRef | undefined {
    if (this.#ids.size === 0) return undefined;
    const free = [this.#ids.size + 1, LAST_ID];
    const root = context.register(context.obj({ Type: "Folder", ID: 0, Name: textString(""), Free: free }));
    // The root stands under the empty path, which is what a top folder gets as the path of its
    // parent.
    const written = new Map([["", root]]);
    const lastChildren = new Map<PDFRef, PDFRef>();
    for (const [path, id] of this.#ids) {
      const names = path.split("/");
      const parent = written.get(names.slice(0, -1).join("/"))!;
      const name = textString(names[names.length - 1]);
      const folder = context.register(context.obj({ Type: "Folder", ID: id, Name: name, Parent: parent }));
      const sibling = lastChildren.get(parent);
      // The entry goes into the folder written last under this parent, or into the parent itself
      // if there is none yet.
      const before = context.lookup(sibling ?? parent, PDFDict);
      before.set(PDFName.of(sibling ? "Next" : "Child"), folder);
      lastChildren.set(parent, folder);
      written.set(path, folder);
    }
    return root;
  }
}

/** The files of a portfolio in their order; null for any other document. */
export function listPortfolio(document: PDFDocument): readonly PortfolioEntry[] | null {
  const root = dictEntry(document.catalog, "Collection");
  if (!root) return null;
  const folders = folderPaths(root);
  const entries = portfolioFiles(document)
    .slice(0, READ_LIMITS.files)
    .map(({ key, specification }, index): PortfolioEntry => {
      const item = dictEntry(specification, "CI");
      const files = dictEntry(specification, "EF");
      const stream = files && (entryOf(files, "UF") ?? entryOf(files, "F"));
      const parameters = stream instanceof PDFStream ? dictEntry(stream.dict, "Params") : null;
      // The key "<2>z.txt" leads to folder 2. A key without a number gives NaN, which is in no
      // map, so the file is listed at the top. Adding the index to NO_ORDER keeps files without an
      // order in the sequence in which they were found.
      return {
        key,
        name: baseName(fileSpecificationPath(specification) ?? key),
        order: (item && numberEntry(item, "Order")) ?? NO_ORDER + index,
        size: parameters && numberEntry(parameters, "Size"),
        folder: folders.get(Number(/^<(\d{1,9})>/.exec(key)?.[1])) ?? "",
      };
    });
  entries.sort((a, b) => a.order - b.order);
  // The large numbers served only for sorting and are replaced by the place: orders 5, none and
  // none come out as 5, 2 and 3.
  return entries.map((entry, index) => (entry.order >= NO_ORDER ? { ...entry, order: index + 1 } : entry));
}

interface CarriedFile {
  readonly key: string;
  readonly specification: PDFDict;
}

function portfolioFiles(document: PDFDocument): CarriedFile[] {
  return new EmbeddedFiles(document).entries.flatMap(({ name, value }) => {
    const specification = document.context.lookup(value);
    // Entries whose value is no dictionary are left out, and so they needn't be named when
    // reordering.
    return specification instanceof PDFDict ? [{ key: name, specification }] : [];
  });
}

/** The paths of the folders by their numbers. */
function folderPaths(root: PDFDict): ReadonlyMap<number, string> {
  const paths = new Map<number, string>();
  const visited = new Set<PDFDict>();
  const visit = (parent: PDFDict, path: readonly string[]): void => {
    let folder = dictEntry(parent, "Child");
    // Stops at a folder already seen, since "Next" and "Child" can lead in a circle in a damaged
    // document, and after the greatest number of folders.
    while (folder && !visited.has(folder) && visited.size < READ_LIMITS.folders) {
      visited.add(folder);
      // A slash within a name would look like another level, so "a/b" becomes "a b". A name with
      // nothing usable becomes "Folder".
      const name = folderParts(textEntry(folder, "Name") ?? "").join(" ") || "Folder";
      const id = numberEntry(folder, "ID") ?? 0;
      // Of two folders with the same number the first counts, and 0 is kept for the root. A folder
      // without a usable number gets no path of its own but still appears in the paths of its
      // subfolders.
      if (Number.isInteger(id) && id > 0 && !paths.has(id)) paths.set(id, [...path, name].join("/"));
      if (path.length + 1 < READ_LIMITS.folderDepth) visit(folder, [...path, name]);
      // Siblings are followed in the loop and only children by recursion, so a long row of folders
      // doesn't deepen the call stack.
      folder = dictEntry(folder, "Next");
    }
  };
  const top = dictEntry(root, "Folders");
  if (top) visit(top, []);
  return paths;
}

export async function reorderPortfolio(bytes: Uint8Array, keys: readonly string[]): Promise<Uint8Array> {
  const document = await loadPortfolio(bytes);
  const files = new Map(portfolioFiles(document).map(({ key, specification }) => [key, specification]));
  // The three checks together prove a one-to-one match. For files a, b and c, [a, b] fails by its
  // length, [a, a, b] by the set and [a, b, x] by the last check.
  const isWhole =
    keys.length === files.size && new Set(keys).size === files.size && keys.every((key) => files.has(key));
  if (!isWhole) throw new PagesError("range", "The order must list every file of the portfolio once.");
  // The document changes only after the whole list has been accepted; the numbers run from 1
  // without gaps.
  for (const [index, key] of keys.entries()) setOrder(document, files.get(key)!, index);
  return savePdf(document);
}

/** Changes the name that readers show and give the file; its key stays. */
export async function renamePortfolioFile(bytes: Uint8Array, key: string, name: string): Promise<Uint8Array> {
  const document = await loadPortfolio(bytes);
  const file = portfolioFiles(document).find((candidate) => candidate.key === key);
  if (!file) throw new PagesError("not-found", "That file is not in the portfolio any more.");
  const cleaned = cleanAttachmentName(name, PORTFOLIO_LIMITS.nameChars).replace(/^-+/, "");
  // A result of "attachment" that wasn't typed is taken as a sign that cleaning left nothing of
  // the name. Someone who types that very word may have it.
  const isFallback = cleaned === "attachment" && !/attachment/i.test(name);
  // Also refuses names made of dots, spaces and hyphens alone. Device names such as "aux.pdf" are
  // refused here, whereas folderParts changes them.
  if (!name.trim() || isFallback || /^[. -]*$/.test(cleaned) || isDeviceName(cleaned)) {
    throw new PagesError("range", "Type a name for the file.");
  }
  // A reader may take its name from either entry, so both must say the same.
  for (const entry of ["F", "UF"]) file.specification.set(PDFName.of(entry), textString(cleaned));
  return savePdf(document);
}

async function loadPortfolio(bytes: Uint8Array): Promise<PDFDocument> {
  const document = await loadPdf(bytes);
  // Changing functions refuse a document without a collection, while listPortfolio answers null
  // for it.
  if (!dictEntry(document.catalog, "Collection")) throw new PagesError("range", "This PDF is not a portfolio.");
  return document;
}
