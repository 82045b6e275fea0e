import {
  dictValue,
  isDictValue,
  isRefValue,
  type PdfDict,
  type PdfRef,
  type PdfValue,
  refValue,
} from "../../objects/syntax/pdfValue";
import { pdfValueText } from "../../security/document-security/pdfValueText";
import { type FieldGroup, type FieldMerge, freeFieldName } from "./fieldMerge";
import { PAGE_COPY_LIMITS } from "./pageCopyLimits";
import { type PageCopySource, resolveValue, type StreamParts } from "./pageCopySource";
import { isName, pdfStringText, pdfTextString } from "./textStrings";

const NAME_MAPS: ReadonlySet<string> = new Set([
  "Font",
  "XObject",
  "ExtGState",
  "ColorSpace",
  "Pattern",
  "Shading",
  "Properties",
  "CharProcs",
  "Colorants",
]);
const APPEARANCES: ReadonlySet<string> = new Set(["N", "R", "D"]);

/** Entries that lead to what isn't copied: the structure tree, thumbnails, article threads. */
const DROPPED_ENTRIES: ReadonlySet<string> = new Set(["StructParent", "StructParents", "Thumb", "B", "PZ"]);

const MAX_VALUE_DEPTH = 64;
const MAX_FIELD_DEPTH = 16;

export interface CopiedObject {
  readonly num: number;
  /** The whole object, or what stands before its stream's data. */
  readonly text: string;
  readonly stream?: StreamParts;
}

/** Copies objects, with all they reach, into the numbering of another file. */
export class ValueCopier {
  /** Form fields are gathered in here; without it, widgets leave their fields behind. */
  fields: FieldMerge | null = null;
  /** New numbers by source number. */
  readonly map = new Map<number, number>();
  /** In copy order. */
  readonly objects: CopiedObject[] = [];
  textBytes = 0;
  streamBytes = 0;
  /** The next free number of the target. */
  next: number;
  readonly #queue: number[] = [];
  #copied = 0;
  readonly #roles = new Map<number, KeyRole>();
  /** Of fields that something refers to. They are written with their widgets, if any of those are copied. */
  readonly #fieldNumbers: number[] = [];

  /** References to a source page in `pages` follow it to its target, those to a `blocked` object become null. */
  constructor(
    readonly src: PageCopySource,
    firstFree: number,
    readonly pages: ReadonlyMap<number, PdfRef>,
    readonly blocked: ReadonlySet<number>,
  ) {
    this.next = firstFree;
  }

  /** The new number of a source object, which is copied by the next `drain`. */
  alloc(num: number, role: KeyRole = "entries"): number {
    if (role !== "entries") this.#roles.set(num, role);
    const known = this.map.get(num) ?? this.fields?.byOld.get(num);
    if (known !== undefined) return known;
    this.map.set(num, this.next);
    this.#queue.push(num);
    return this.next++;
  }

  /** A value with its references in the target's numbering. */
  rewrite(value: PdfValue | undefined, depth = 0, role: KeyRole = "entries"): PdfValue {
    if (value === undefined || depth > MAX_VALUE_DEPTH) return null;
    if (Array.isArray(value)) return value.map((element) => this.rewrite(element, depth + 1));
    if (isRefValue(value)) {
      const page = this.pages.get(value.num);
      if (page || this.blocked.has(value.num)) return page ?? null;
      return refValue(this.alloc(value.num, role));
    }
    return isDictValue(value) ? this.#rewriteDict(value, depth, role) : value;
  }

  /** The copy of a source field; null for one that stays behind. */
  fieldOf(source: number): PdfRef | null {
    const num = this.fields?.byOld.get(source) ?? (this.fields?.onPages.has(source) ? this.map.get(source) : undefined);
    return num === undefined ? null : refValue(num);
  }

  /** Copies what was numbered, and what that reaches. */
  async drain(): Promise<void> {
    for (; this.#copied < this.#queue.length; this.#copied++) {
      if (this.map.size > PAGE_COPY_LIMITS.maxObjects) throw new Error("too many objects");
      const source = this.#queue[this.#copied];
      const num = this.map.get(source)!;
      const object = await this.src.get(source);
      if (isDictValue(object?.value) && object.stream) this.#writeStream(num, object.value, object.stream);
      else if (this.fields && isFieldWithKids(object?.value)) this.#fieldNumbers.push(num);
      else if (this.fields && isWidget(object?.value) && !this.fields.onPages.has(source)) this.#write(num, null);
      else if (isWidget(object?.value)) this.#write(num, await this.#rewriteWidget(num, object.value));
      else this.#write(num, this.rewrite(object?.value, 0, this.#roles.get(source)));
    }
  }

  /**
   * Writes the fields gathered, under names that are free in the target. Gives the number that got a new one. `defaults` are
   * for those that don't say it themselves.
   */
  finishFields(usedNames: Set<string>, defaults: ReadonlyMap<string, PdfValue | undefined> = new Map()): number {
    if (!this.fields) return 0;
    const { tops, groups, topWidgets } = this.fields;
    const places = new Map(this.objects.map(({ num }, place) => [num, place]));
    const newNames = new Map<string, string>();
    let renamed = 0;
    for (const num of tops) {
      const widget = topWidgets.get(num);
      const entries = widget ?? groups.get(num)!.entries;
      const missing = [...defaults].filter(([key, value]) => value !== undefined && !entries.has(key));
      for (const [key, value] of missing) entries.set(key, value!);
      const name = pdfStringText(entries.get("T"));
      // Fields of one file that share a name go on sharing it.
      const free = name === null ? null : (newNames.get(name) ?? freeFieldName(name, usedNames));
      if (name !== null && free !== null) {
        newNames.set(name, free);
        usedNames.add(free);
      }
      if (free !== null && free !== name) {
        renamed += 1;
        entries.set("T", pdfTextString(free));
      }
      const isChanged = missing.length > 0 || free !== name;
      if (widget && isChanged) this.objects[places.get(num)!] = { num, text: objectText(num, dictValue(widget)) };
    }
    for (const num of this.#fieldNumbers) if (!groups.has(num)) this.#write(num, null);
    for (const { num, entries, kids } of groups.values()) {
      if (kids.length > 0)
        entries.set(
          "Kids",
          kids.map((kid) => refValue(kid)),
        );
      this.#write(num, dictValue(entries));
    }
    return renamed;
  }

  #rewriteDict(dict: PdfDict, depth: number, role: KeyRole): PdfDict {
    const entries = new Map<string, PdfValue>();
    for (const [key, value] of dict.entries) {
      if (!isDropped(role, key)) entries.set(key, this.rewrite(value, depth + 1, roleUnder(role, key)));
    }
    const { utf8Keys } = dict;
    return { ...dictValue(entries), ...(utf8Keys && { utf8Keys }) };
  }

  /** A widget's field comes along only when fields are gathered; its other widgets may stand on other pages. */
  async #rewriteWidget(num: number, widget: PdfDict): Promise<PdfDict> {
    const parent = widget.entries.get("Parent");
    const { entries } = this.#rewriteDict(await this.#unsigned(without(widget, "Parent")), 0, "entries");
    if (this.fields && isRefValue(parent)) {
      const group = await this.#groupFor(this.fields, parent.num, 0);
      group.kids.push(num);
      entries.set("Parent", refValue(group.num));
    } else if (this.fields && (entries.has("FT") || entries.has("T"))) {
      this.fields.tops.push(num);
      this.fields.topWidgets.set(num, entries);
    }
    return dictValue(entries);
  }

  /** A signature holds for its own file alone. */
  async #unsigned(field: PdfDict): Promise<PdfDict> {
    const value = await resolveValue(this.src, field.entries.get("V"));
    return isDictValue(value) && value.entries.has("ByteRange") ? without(field, "V") : field;
  }

  /** The copy of a field that has widgets or fields below it; it gets those that are copied. */
  async #groupFor(fields: FieldMerge, source: number, depth: number): Promise<FieldGroup> {
    const known = fields.groups.get(fields.byOld.get(source) ?? -1);
    if (known) return known;
    const num = this.map.get(source) ?? this.next++;
    fields.byOld.set(source, num); // what the field holds may refer to it
    const object = await this.src.get(source);
    const field = isDictValue(object?.value) ? object.value : dictValue(new Map());
    const { entries } = this.#rewriteDict(await this.#unsigned(without(field, "Kids", "Parent")), 0, "entries");
    const group: FieldGroup = { num, entries, kids: [] };
    fields.groups.set(num, group);
    const parent = field.entries.get("Parent");
    if (isRefValue(parent) && depth < MAX_FIELD_DEPTH) {
      const above = await this.#groupFor(fields, parent.num, depth + 1);
      above.kids.push(num);
      entries.set("Parent", refValue(above.num));
    } else {
      fields.tops.push(num);
    }
    return group;
  }

  #writeStream(num: number, dict: PdfDict, stream: StreamParts): void {
    const { entries } = this.#rewriteDict(without(dict, "Length"), 0, "entries");
    const sampleBits = dict.entries.get("B");
    if (typeof sampleBits === "number") entries.set("B", sampleBits); // of a spoken note
    entries.set("Length", stream.length);
    this.#add({ num, text: `${num} 0 obj\n${pdfValueText(dictValue(entries))}\nstream\n`, stream });
  }

  #write(num: number, value: PdfValue): void {
    this.#add({ num, text: objectText(num, value) });
  }

  #add(object: CopiedObject): void {
    this.textBytes += object.text.length;
    this.streamBytes += object.stream?.length ?? 0;
    if (this.textBytes > PAGE_COPY_LIMITS.maxTextBytes || this.streamBytes > PAGE_COPY_LIMITS.maxStreamBytes) {
      throw new Error("copy over its byte bounds");
    }
    this.objects.push(object);
  }
}

export function objectText(num: number, value: PdfValue): string {
  return `${num} 0 obj\n${pdfValueText(value)}\nendobj\n`;
}

function isWidget(value: PdfValue | undefined): value is PdfDict {
  return isDictValue(value) && isName(value.entries.get("Subtype"), "Widget");
}

function isFieldWithKids(value: PdfValue | undefined): boolean {
  if (!isDictValue(value) || value.entries.has("Subtype")) return false;
  return value.entries.has("Kids") && (value.entries.has("T") || value.entries.has("FT"));
}

function without({ entries }: PdfDict, ...keys: string[]): PdfDict {
  return dictValue(new Map([...entries].filter(([key]) => !keys.includes(key))));
}

/**
 * What a dictionary's keys are. In a name map they are free names, given by whoever wrote the file; an appearance
 * dictionary holds such maps, one for each of its entries.
 */
type KeyRole = "entries" | "names" | "appearances";

/** The role of the keys of a dictionary that stands under `key` in one whose own keys have the role given. */
function roleUnder(role: KeyRole, key: string): KeyRole {
  if (role === "names") return "entries";
  if (role === "appearances") return APPEARANCES.has(key) ? "names" : "entries";
  if (key === "AP") return "appearances";
  return NAME_MAPS.has(key) ? "names" : "entries";
}

function isDropped(role: KeyRole, key: string): boolean {
  return role !== "names" && DROPPED_ENTRIES.has(key);
}
