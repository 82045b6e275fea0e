/*
 * Searches the objects of a PDF for the given terms and writes a finding with a fix for what still
 * holds them. A generator hands out small steps; the caller runs one, stops if a shared flag says
 * that the search is over, and pauses before it asks for the next. Pages are mapped first, because
 * later steps ask those maps which page, markup or form field an object belongs to. Then come the
 * page contents, the table of stored files and scripts, and the other objects. Byte count, object
 * count and the keys of told findings are shared by the steps, so one limit covers the whole file.
 */
import { dictEntry, entryOf, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { pageContentBytes } from "@quorvel/editing/content/stream/pageContents";
import { pageParts, streamParts } from "@quorvel/editing/pages/content/rewriting/contentParts";
import { readStreamBytes } from "@quorvel/editing/pages/content/streams/streamBytes";
import { arrayEntry, inheritedEntry, nameOrText, textEntry } from "@quorvel/editing/pages/frame/dictionaryEntries";
import {
  loadPdfAsIs,
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { contentTexts } from "./contentTexts";
import {
  CHECK_LIMITS,
  type CheckNotes,
  type FindingFix,
  type FindingKind,
  type FixCategory,
} from "./redactionFindings";
import { quotedNames, quotedTerms, termsIn } from "./searchTerms";
import { isPackedFile, photoNotes, type StoredText, scriptsWithin, storedTextsOf, wideEncodingOf } from "./storedTexts";

/**
 * The terms in `known` only silence findings in page content. The same word in a markup, a field
 * or another object is still told.
 */
export interface LeftoverSearch {
  /** In lower case. */
  readonly terms: readonly string[];
  /** When to give up, as `Date.now` counts. */
  readonly deadline: number;
  /** Terms by page that were found in its hidden text before. */
  readonly known: ReadonlyMap<PageNumber, ReadonlySet<string>>;
  /** The number of an object in the real file, where the bytes are a copy of some of its parts. */
  readonly realNumber?: (num: number) => number;
}

const SLICE_MS = 12;

/** Looks through a whole file, object by object, for words that were redacted. */
export async function findRedactionLeftovers(
  bytes: Uint8Array,
  search: LeftoverSearch,
  notes: CheckNotes,
): Promise<void> {
  // Without terms nothing could match, so the file isn't even loaded.
  if (search.terms.length === 0) return;
  const pause = pauseEvery(SLICE_MS);
  const file = new SearchedFile(await loadPdfAsIs(bytes), search, notes);
  for (const step of file.steps()) {
    step();
    // Looked at after the step and before the pause: the step that ends the search is the last one
    // to run.
    if (file.isOver) return;
    await pause();
  }
}

/** What an object is for people, what takes its texts away, and its name where it has one. */
interface Role {
  /**
   * The kind also stands in the finding's detail, and the subject begins its sentence, so it
   * starts with a capital. The category only matters when a term is in a name, where the fix
   * sanitises a whole category.
   */
  readonly kind: FindingKind;
  readonly subject: string;
  readonly category: FixCategory;
}

/**
 * A key that isn't here is told by its own name, so "Company" becomes `property "Company"`.
 */
const INFO_FIELDS: ReadonlyMap<string, string> = new Map([
  ["Title", "title"],
  ["Subject", "subject"],
  ["Keywords", "keywords"],
  ["Author", "author"],
  ["Creator", "creator details"],
  ["Producer", "producer details"],
]);

class SearchedFile {
  isOver = false;
  /**
   * Bytes of page contents, streams and photo notes together, counted by `#take`.
   */
  #decoded = 0;
  #objects = 0;
  /**
   * Set by `#collect` and told once, after the last object.
   */
  #isTooDeep = false;
  /** Content streams by their references: they are read as drawings, and not as plain text. */
  readonly #content = new Set<PDFObject>();
  /**
   * Pages of drawn objects, annotations and field pictures. The keys are compared by identity, so
   * a lookup needs the very same reference object that was stored.
   */
  readonly #pages = new Map<PDFObject, PageNumber>();
  /** The annotation that an object belongs to. */
  readonly #annotations = new Map<PDFObject, PDFRef>();
  /** The form field whose picture an object is. */
  readonly #fieldLooks = new Map<PDFObject, PDFDict>();
  /**
   * Empty until its own step has run, between the page contents and the other objects.
   */
  #stored: ReadonlyMap<PDFObject, StoredText> = new Map();
  /**
   * Holds two sorts of keys: a page with a term, such as "3 smith", and "markup" with a reference.
   */
  readonly #told = new Set<string>();

  constructor(
    private readonly document: PDFDocument,
    private readonly search: LeftoverSearch,
    private readonly notes: CheckNotes,
  ) {}

  /**
   * The generator is lazy, and its later part reads what the earlier steps have stored. Each step
   * has to run before the next one is asked for; gathering them in a list first would break this.
   */
  *steps(): Generator<() => void> {
    const { document } = this;
    const pages = pageParts(document);
    // Paired with the parts by index, so that a finding in a page's content names that page's
    // object.
    const refs = document.getPages().map(({ ref }) => ref);
    for (const { page, index } of pages) yield () => this.#mapPage(page, index + 1);
    for (const { page, index, resources } of pages) {
      yield () => {
        const content = pageContentBytes(page);
        if (!this.#take(content.length)) return;
        this.#findInContent(contentTexts(document, content, resources, this.search.deadline), index + 1, refs[index]);
      };
    }
    yield () => {
      this.#stored = storedTextsOf(document);
    };
    const parts = new Map(streamParts(document).map((part) => [part.ref, part]));
    for (const [ref, object] of document.context.enumerateIndirectObjects()) {
      // By now the mapping steps have run and `#content` is filled. Page contents were read with
      // their page's fonts above and would otherwise be searched a second time here.
      if (this.#content.has(ref) || isContainer(object)) continue;
      yield () => {
        // Counted before the comparison: with a limit of 3, three objects are searched and the
        // fourth ends the search.
        if (++this.#objects > CHECK_LIMITS.objects) this.#end(`stopped after ${CHECK_LIMITS.objects} objects`);
        else if (Date.now() > this.search.deadline) this.#end("stopped: time limit");
        else if (ref === document.context.trailerInfo.Info && object instanceof PDFDict) this.#findInInfo(ref, object);
        else {
          const part = parts.get(ref);
          // A drawing that can't be read counts as an empty one, not as null. Its dictionary is
          // still searched, but its bytes aren't tried as plain text.
          const content = part ? (readStreamBytes(part.stream) ?? new Uint8Array()) : null;
          if (content && !this.#take(content.length)) return;
          const drawn = content && contentTexts(document, content, part!.resources, this.search.deadline);
          this.#findInObject(ref, object, drawn);
        }
      };
    }
    // Asked only when the object steps are done, since they are what sets the flag.
    if (!this.#isTooDeep) return;
    const { depth } = CHECK_LIMITS;
    const note = `some objects nest deeper than ${depth} levels, so their deepest strings were not searched`;
    yield () => this.notes.limit(note);
  }

  /**
   * Doesn't interrupt the running step: the caller sees the flag only when that step returns.
   */
  #end(note: string): void {
    this.notes.limit(note);
    this.isOver = true;
  }

  /**
   * Adds first and compares then, so reaching the limit exactly is still allowed. With a limit of
   * 100, sizes of 60 and 40 pass and one more byte ends the search. From then on the answer stays
   * false.
   */
  #take(size: number): boolean {
    this.#decoded += size;
    if (this.#decoded > CHECK_LIMITS.decodedBytes) this.#end("stopped: decoded size limit");
    return !this.isOver;
  }

  #mapPage(page: PDFDict, number: PageNumber): void {
    const contents = page.get(PDFName.of("Contents"));
    const list = this.document.context.lookup(contents);
    // Contents can be one stream or a list of them, and the list may itself be behind a reference.
    // A page without contents gives a single undefined entry, which is skipped.
    for (const entry of list instanceof PDFArray ? list.asArray() : [contents]) if (entry) this.#content.add(entry);
    const resources = dictEntry(page, "Resources");
    for (const drawn of (resources && dictEntry(resources, "XObject")?.values()) ?? []) {
      // The first page wins: a drawing used on pages 2 and 5 is told for page 2.
      if (!this.#pages.has(drawn)) this.#pages.set(drawn, number);
    }
    for (const entry of arrayEntry(page, "Annots")?.asArray() ?? []) {
      const annotation = this.document.context.lookup(entry);
      // An annotation written straight into the list has no reference to be found by. Its strings
      // are searched with the object that holds it.
      if (!(entry instanceof PDFRef) || !(annotation instanceof PDFDict)) continue;
      this.#pages.set(entry, number);
      const isField = annotation.has(PDFName.of("FT")) || nameEntry(annotation, "Subtype") === "Widget";
      const looks = dictEntry(annotation, "AP")?.values() ?? [];
      // An appearance may be a dictionary of states, such as on and off, instead of one stream.
      // The pictures of these states are mapped, too.
      const states = looks.flatMap((look) => {
        const state = this.document.context.lookup(look);
        return state instanceof PDFDict ? state.values() : [];
      });
      if (isField) {
        // Fields leave the loop here and don't get into `#annotations`. Their pictures are
        // therefore told as form fields, and the page is kept for the words "on page".
        for (const look of [...looks, ...states]) {
          this.#fieldLooks.set(look, annotation);
          this.#pages.set(look, number);
        }
        continue;
      }
      const popup = annotation.get(PDFName.of("Popup"));
      // The markup, its popup and its pictures all lead to the markup's reference, so a word in
      // several of them gives one finding.
      for (const part of [entry, popup, ...looks, ...states]) {
        if (part instanceof PDFRef) this.#annotations.set(part, entry);
      }
    }
  }

  #findInInfo(ref: PDFRef, info: PDFDict): void {
    for (const [key, entry] of info.entries()) {
      const value = this.document.context.lookup(entry)!;
      const text = nameOrText(value);
      const found = text ? termsIn(text, this.search.terms) : [];
      if (!text || found.length === 0) continue;
      const names = quotedNames(text, found);
      const field = INFO_FIELDS.get(key.decodeText()) ?? `property "${key.decodeText()}"`;
      // The value may be an object of its own. Then the fix names that object, and otherwise the
      // information dictionary that holds the value.
      this.notes.add({
        ...{ kind: "info", page: 0, detail: `${names} is still in the document ${field}` },
        say: `The document ${field} still contains ${names}`,
        fix: this.#fixOf(entry instanceof PDFRef ? entry : ref, value, "metadata", found),
      });
    }
  }

  /**
   * The first match decides what a finding is called: markup, picture of a field, stored file or
   * script, role by dictionary keys, page content, and at last a bare object number. A field's
   * picture is a drawing as well, but is told as the field because that is asked earlier.
   */
  #findInObject(ref: PDFRef, object: PDFObject, drawn: string | null): void {
    const text = this.#textOf(ref, object, drawn);
    const found = text ? termsIn(text, this.search.terms) : [];
    if (found.length === 0) return;
    const names = quotedNames(text, found);
    const annotation = this.#annotations.get(ref);
    if (annotation) {
      this.#tellOfMarkup(annotation, names, found);
      return;
    }
    const dict = object instanceof PDFStream ? object.dict : object;
    const field = this.#fieldLooks.get(ref);
    const shown = field && { ...FIELD, subject: `${fieldSubject(field)} on page ${this.#pages.get(ref)}` };
    const role =
      shown ?? roleOfStored(this.#stored.get(ref)) ?? (dict instanceof PDFDict ? roleOf(dict, object) : null);
    if (role) {
      const { kind, subject, category } = role;
      this.notes.add({
        ...{
          kind,
          page: 0,
          detail: `${names} is still in the file (${kind})`,
          say: `${subject} still contains ${names}`,
        },
        fix: this.#fixOf(ref, object, category, found),
      });
      return;
    }
    const page = this.#pages.get(ref);
    // Only drawings that a page names in its own resources have a page here. One that is used just
    // inside another drawing is told by its object number.
    if (drawn !== null && page) this.#findInContent(text, page, ref);
    else this.#tellOfObject(ref, object, found);
  }

  /** Takes away what holds the words, and nothing else, unless they are in names: other objects have these, too. */
  #fixOf(ref: PDFRef, object: PDFObject, category: FixCategory, terms: readonly string[]): FindingFix {
    const isInName = object instanceof PDFName || hasTermInName(object, this.search.terms);
    return isInName ? { kind: "sanitise", cats: [category] } : this.#scrubOf(ref, object, terms);
  }

  #scrubOf(ref: PDFRef, object: PDFObject, terms: readonly string[]): FindingFix {
    const stored = this.#stored.get(ref);
    // Only the number of scripts matters below. An object that is stored as a script counts as one
    // without a look inside.
    const scripts = stored?.kind === "script" ? [ref] : scriptsWithin(object, terms);
    const isPacked = object instanceof PDFStream && isPackedFile(object, readStreamBytes(object), stored);
    // Tells what is lost as a whole because single words can't be cut out of it. A script goes
    // before a packed file; where neither applies this is false, and spreading false adds no
    // field.
    const removes = scripts.length > 0 ? "the script that holds them" : isPacked && attachedFile(stored);
    return { kind: "scrub", obj: this.#numberOf(ref), terms, ...(removes && { removes }) };
  }

  /**
   * Terms that were already found in the page's hidden text are dropped first. If none is left,
   * nothing is told.
   */
  #findInContent(text: string, page: PageNumber, ref: PDFRef): void {
    const known = this.search.known.get(page);
    const found = termsIn(text, this.search.terms).filter((term) => !known?.has(term));
    if (found.length === 0) return;
    // The page and the first term make the key. When page 3 has told "smith", a drawing on it
    // whose first term is "smith" again stays silent.
    const key = `${page} ${found[0]}`;
    if (this.#told.has(key)) return;
    this.#told.add(key);
    const names = quotedTerms(found);
    this.notes.add({
      ...{ kind: "content", page, detail: `${names} is still in the page content` },
      say: `Page ${page}'s content still holds ${names} in text that is not shown`,
      fix: { kind: "scrub", obj: this.#numberOf(ref), terms: found },
    });
  }

  #tellOfMarkup(ref: PDFRef, names: string, terms: readonly string[]): void {
    const key = `markup ${ref}`;
    if (this.#told.has(key)) return;
    this.#told.add(key);
    // Page 0 stands for a markup whose page isn't known, and the sentence then leaves the page
    // out.
    const page = this.#pages.get(ref) ?? 0;
    const annotation = this.document.context.lookup(ref);
    // The markup's own name lets the fix address it as a markup. Without one, the fix falls back
    // to the object's number.
    const id = annotation instanceof PDFDict ? textEntry(annotation, "NM") : null;
    this.notes.add({
      ...{ kind: "annotation", page, detail: `${names} is still in a markup` },
      say: `A markup${page ? ` on page ${page}` : ""} still contains ${names}`,
      fix: id ? { kind: "markup", id, terms } : { kind: "scrub", obj: this.#numberOf(ref), terms },
    });
  }

  #tellOfObject(ref: PDFRef, object: PDFObject, terms: readonly string[]): void {
    const [obj, names] = [this.#numberOf(ref), quotedTerms(terms)];
    this.notes.add({
      ...{ kind: "object", page: 0, detail: `${names} is still in the file (object ${obj})` },
      say: `An object in the file (number ${obj}) still contains ${names}`,
      fix: this.#scrubOf(ref, object, terms),
    });
  }

  /**
   * Turns the number of a searched copy into that of the real file. It is kept as it is where no
   * mapping was given or the mapping has no answer.
   */
  #numberOf({ objectNumber }: PDFRef): string {
    return String(this.search.realNumber?.(objectNumber) ?? objectNumber);
  }

  /**
   * The strings of the dictionary are read in any case. The data of a stream is read in one of
   * three ways: as a drawing with its fonts, as the notes of a binary stream, or as plain text in
   * several encodings.
   */
  #textOf(ref: PDFRef, object: PDFObject, drawn: string | null): string {
    const texts: string[] = [];
    this.#collect(object instanceof PDFStream ? object.dict : object, texts, 0);
    if (drawn !== null) texts.push(drawn);
    else if (object instanceof PDFStream && isBinary(object.dict)) {
      // Pixels and font data would give chance matches, so only the notes are read. Each one
      // counts towards the size limit, and one that exceeds it is left out.
      for (const note of photoNotes(object)) if (this.#take(note.length)) texts.push(...wordsAmongBytes(note));
    } else if (object instanceof PDFStream) {
      const data = readStreamBytes(object);
      if (data && this.#take(data.length)) texts.push(...plainTexts(data));
      const stored = this.#stored.get(ref);
      // The bytes of a packed file don't show its words, so finding nothing in them proves
      // nothing. The user is told to look for themselves.
      if (isPackedFile(object, data, stored)) {
        this.notes.limit(`${attachedFile(stored)} can't be searched for the redacted words: look into it yourself`);
      }
    }
    return texts.join("\n");
  }

  /** What an object refers to is searched by itself. */
  #collect(value: PDFObject, texts: string[], depth: number, key = ""): void {
    if (value instanceof PDFDict || value instanceof PDFArray) {
      // The object itself is depth 0, so with a limit of 5 containers at depths 0 to 5 are opened
      // and a deeper one only sets the flag.
      if (depth > CHECK_LIMITS.depth) {
        this.#isTooDeep = true;
        return;
      }
      // The parts of an array keep the array's key: the names in a list under "V" are judged as
      // values of "V". A dictionary gives its parts their own keys.
      if (value instanceof PDFArray) for (const part of value.asArray()) this.#collect(part, texts, depth + 1, key);
      else for (const [name, part] of value.entries()) this.#collect(part, texts, depth + 1, name.decodeText());
      return;
    }
    const text = value instanceof PDFName && !TYPED_NAMES.has(key) ? null : nameOrText(value);
    if (text) texts.push(text);
  }
}

/** What the file had to find its objects by: they are searched one by one. */
function isContainer(object: PDFObject): boolean {
  return object instanceof PDFStream && ["ObjStm", "XRef"].includes(nameEntry(object.dict, "Type") ?? "");
}

/** Other names are the format's own words, such as "Page" and "Text". These can be a person's: values and destinations. */
const TYPED_NAMES: ReadonlySet<string> = new Set(["V", "DV", "Dest", "D"]);

const BINARY_SUBTYPES: ReadonlySet<string | null> = new Set(["Image", "Type1C", "CIDFontType0C", "OpenType"]);

/** Pictures, fonts, colour profiles and character maps. */
function isBinary(dict: PDFDict): boolean {
  if (["Length1", "Length2", "Length3"].some((key) => dict.has(PDFName.of(key)))) return true;
  if (BINARY_SUBTYPES.has(nameEntry(dict, "Subtype")) || nameEntry(dict, "Type") === "CMap") return true;
  // Colour profiles have a number of components under "N" but no type. Object streams have an "N",
  // too, but are told apart by their type.
  return numberEntry(dict, "N") !== null && nameEntry(dict, "Type") === null;
}

/** Nobody knows how the text of a stream is encoded. */
function plainTexts(data: Uint8Array): string[] {
  // This decoding gives one character for each byte and can't fail. The same bytes are then read
  // as UTF-8 and, where they look like it, in a wide encoding, so a word is found if any of the
  // readings fits.
  const latin = new TextDecoder("latin1").decode(data);
  // A character map without a type passes `isBinary` and is recognised by its content here.
  if (latin.includes("begincmap")) return [];
  const wide = wideEncodingOf(data);
  return [latin, new TextDecoder().decode(data), ...(wide ? [new TextDecoder(wide).decode(data)] : [])];
}

/** A text of six characters, or a short word that stands alone. */
const TEXT_AMONG_BYTES = /[^\p{Cc}\ufffd]{6,}|(?<![^\p{Cc}\ufffd])[\p{L}\p{N}]{4,5}(?![^\p{Cc}\ufffd])/gu;

/** Notes of photos have small pictures among them, whose bytes can look like a letter or two. */
function wordsAmongBytes(data: Uint8Array): readonly string[] {
  // Bytes that aren't UTF-8 become the replacement character, which ends a run just as a control
  // character does. Between two such characters "Anna" is taken and "Ann" is not, while "Ann B."
  // is long enough with its six characters.
  return new TextDecoder().decode(data).match(TEXT_AMONG_BYTES) ?? [];
}

/**
 * Follows the same rule for keys as `#collect`, so that a term found in a name there is recognised
 * as one here.
 */
function hasTermInName(value: PDFObject, terms: readonly string[], key = ""): boolean {
  if (value instanceof PDFArray) return value.asArray().some((part) => hasTermInName(part, terms, key));
  if (value instanceof PDFDict) {
    return value.entries().some(([name, part]) => hasTermInName(part, terms, name.decodeText()));
  }
  return value instanceof PDFName && TYPED_NAMES.has(key) && termsIn(value.decodeText(), terms).length > 0;
}

const MAX_NAME = 40;

function attachedFile(stored: StoredText | undefined): string {
  return stored?.kind === "file" && stored.name
    ? `the attached file "${stored.name.slice(0, MAX_NAME)}"`
    : "an attached file";
}

/**
 * Null lets the caller go on to the keys of the dictionary.
 */
function roleOfStored(stored: StoredText | undefined): Role | null {
  if (!stored) return null;
  if (stored.kind === "script") return SCRIPT;
  const file = attachedFile(stored);
  return { kind: "attachment", subject: `${file[0].toUpperCase()}${file.slice(1)}`, category: "attachments" };
}

const SCRIPT: Role = { kind: "javascript", subject: "A script in the file", category: "scripts" };

/**
 * Has no subject yet: the users add the field's name, and its page where they know it.
 */
const FIELD = { kind: "form value", category: "forms" } as const;

/** A place of a field has its name from the field itself. */
function fieldSubject(field: PDFDict): string {
  const name = nameOrText(inheritedEntry(field, "T"));
  return name ? `The form field "${name.slice(0, MAX_NAME)}"` : "A form field";
}

/**
 * The order counts, as a dictionary can fit several cases: the first one that matches names the
 * finding and its category.
 */
function roleOf(dict: PDFDict, object: PDFObject): Role | null {
  const [type, subtype] = [nameEntry(dict, "Type"), nameEntry(dict, "Subtype")];
  const has = (...keys: readonly string[]) => keys.some((key) => entryOf(dict, key) !== undefined);
  const named = (subject: string, key: string) => {
    const name = textEntry(dict, key);
    return name ? `${subject} "${name.slice(0, MAX_NAME)}"` : subject;
  };
  if (type === "Metadata" || (object instanceof PDFStream && subtype === "XML")) {
    return { kind: "xmp", subject: "The document's XMP metadata", category: "metadata" };
  }
  if (type === "EmbeddedFile" || type === "Filespec") {
    return { kind: "attachment", subject: "An attached file", category: "attachments" };
  }
  if (has("JS") || nameEntry(dict, "S") === "JavaScript") return SCRIPT;
  // A title alone isn't enough, since other dictionaries have one, too. A link to a neighbour,
  // parent or child, or a count, makes it a bookmark.
  if (has("Title") && has("Parent", "First", "Next", "Count")) {
    return { kind: "bookmark", subject: named("The bookmark", "Title"), category: "bookmarks" };
  }
  if (has("FT", "V", "DV")) return { ...FIELD, subject: named("The form field", "T") };
  return null;
}
