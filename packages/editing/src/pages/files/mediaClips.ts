/** The films, sounds and models that stand on the sheets of a file. Pages are counted from 0. */

import {
  dictEntry,
  dictsEntry,
  entryOf,
  nameEntry,
  numberEntry,
} from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import {
  loadPdfAsIs,
  PDFDict,
  type PDFDocument,
  PDFNumber,
  type PDFObject,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { decodedStreamBytes } from "../content/streams/storedStreams";
import { arrayEntry, nameOrText, textEntry } from "../frame/dictionaryEntries";
import { mediaTypeOf } from "./mediaTypes";

export interface MediaClip {
  readonly page: number;
  readonly rect: Rect;
  /** Its place in the list. */
  readonly index: number;
  readonly kind: "richMedia" | "screen" | "movie" | "3d";
  readonly name: string;
  /** "Video", "Sound", "3D", "Flash" or what the file calls it; may be empty. */
  readonly type: string;
  readonly assets: readonly MediaAsset[];
  /** The first film or sound of the clip that can be played. */
  readonly playable: PlayableMedia | null;
}

export interface MediaAsset {
  readonly name: string;
  /** In bytes, as it is stored. */
  readonly size: number;
  readonly mime: string;
}

export interface PlayableMedia {
  readonly name: string;
  readonly mime: string;
  readonly bytes: Uint8Array;
}

export interface SoundClip {
  readonly page: number;
  readonly rect: Rect;
  readonly index: number;
  readonly name: string;
  readonly params: SoundParameters;
  readonly samples: Uint8Array;
}

export interface SoundParameters {
  /** Samples in a second. */
  readonly rate: number;
  readonly channels: number;
  readonly bits: number;
  /** "Raw", "Signed", "muLaw" or "ALaw". */
  readonly encoding: string;
}

/** What is read of the media of one file, in bytes. */
const MAX_MEDIA_BYTES = 50_000_000;
/**
 * Counts the entries looked at, not the assets found: readAssets cuts the list before it drops
 * repeated or unusable ones.
 */
const MAX_ASSETS = 64;
/**
 * Bounds for the walk in assetTreeValues. The root has depth 0, so nodes down to depth 8 are read,
 * which makes nine levels.
 */
const MAX_TREE = { depth: 8, nodes: 2000, values: 10_000 };

/**
 * The key type allows null so that the result of nameEntry can be looked up directly. An
 * annotation without a subtype then finds nothing and is passed over.
 */
const KINDS: ReadonlyMap<string | null, MediaClip["kind"]> = new Map([
  ["RichMedia", "richMedia"],
  ["Screen", "screen"],
  ["Movie", "movie"],
  ["3D", "3d"],
]);

/** `maxBytes` is for all playable data together. */
export async function readMediaClips(bytes: Uint8Array, maxBytes = MAX_MEDIA_BYTES): Promise<MediaClip[]> {
  const document = await loadPdfAsIs(bytes);
  const clips: MediaClip[] = [];
  let left = maxBytes;
  for (const { page, rect, annotation } of placedAnnotations(document)) {
    const kind = KINDS.get(nameEntry(annotation, "Subtype"));
    if (!kind) continue;
    const { type, files } = contentOf(annotation, kind);
    const { assets, playable } = readAssets(files, left);
    // Only bytes kept for playing use up the budget. With 50,000,000 bytes and a first film of
    // 30,000,000, a second clip can carry at most 20,000,000; a larger film is still listed as an
    // asset, but with playable null.
    left -= playable?.bytes.length ?? 0;
    const model = kind === "3d" ? modelOf(annotation) : null;
    // A 3D annotation has no files, so its model becomes assets[0].
    if (model) assets.push(model);
    // The index is the list's length before the push, so the clip with index 0 may be called
    // "Media clip 1". Empty texts count as missing here, which is why || is used. The type goes by
    // the first asset, even if a later one is the playable one.
    clips.push({
      page,
      rect,
      index: clips.length,
      kind,
      name: textEntry(annotation, "T") || textEntry(annotation, "Contents") || `Media clip ${clips.length + 1}`,
      type: type || typeOf(assets[0]?.mime ?? "") || (kind === "screen" ? "Video" : ""),
      assets,
      playable,
    });
  }
  return clips;
}

/** `maxBytes` is for the samples of all sounds together. */
export async function readSoundClips(bytes: Uint8Array, maxBytes = MAX_MEDIA_BYTES): Promise<SoundClip[]> {
  const document = await loadPdfAsIs(bytes);
  const clips: SoundClip[] = [];
  let left = maxBytes;
  for (const { page, rect, annotation } of placedAnnotations(document)) {
    const sound = nameEntry(annotation, "Subtype") === "Sound" ? entryOf(annotation, "Sound") : null;
    // A rate that is missing or 0 leaves nothing that could be played, and the sound is dropped
    // below before its data is decoded.
    const rate = sound instanceof PDFStream ? numberEntry(sound.dict, "R") : null;
    const samples = sound instanceof PDFStream && rate ? decodedStreamBytes(sound, left) : null;
    // Repeats the stream check so that the compiler knows the type further down. A sound skipped
    // here takes neither an index nor a share of the budget.
    if (!(sound instanceof PDFStream) || !rate || !samples) continue;
    // The decoded length counts, which can be far above the stored one.
    left -= samples.length;
    // Here "Contents" comes before "T", the other way round than in readMediaClips. Channels and
    // bits of 0 are replaced like missing ones, by 1 and 8.
    clips.push({
      page,
      rect,
      index: clips.length,
      name: textEntry(annotation, "Contents") || textEntry(annotation, "T") || `Sound clip ${clips.length + 1}`,
      params: {
        rate,
        channels: numberEntry(sound.dict, "C") || 1,
        bits: numberEntry(sound.dict, "B") || 8,
        encoding: nameEntry(sound.dict, "E") ?? "Raw",
      },
      samples: samples.slice(), // the file itself would travel with a part of it
    });
  }
  return clips;
}

interface PlacedAnnotation {
  readonly page: number;
  readonly rect: Rect;
  readonly annotation: PDFDict;
}

/**
 * Yields one annotation at a time, in page order and then in the order of "Annots", which thus
 * decides the indices of the clips in both readers.
 */
function* placedAnnotations(document: PDFDocument): Generator<PlacedAnnotation> {
  // What an encrypted file holds would be noise.
  if (document.isEncrypted) return;
  for (const [page, { node }] of document.getPages().entries()) {
    for (const annotation of dictsEntry(node, "Annots")) {
      const corners = arrayEntry(annotation, "Rect");
      if (!corners || corners.size() < 4) continue;
      const [x1, y1, x2, y2] = [0, 1, 2, 3].map((index) => {
        const value = corners.lookup(index);
        // A corner that is no number becomes 0 and the annotation is kept; only a missing or too
        // short array drops it.
        return value instanceof PDFNumber ? value.asNumber() : 0;
      });
      yield { page, rect: rectFromCoords(x1, y1, x2, y2), annotation };
    }
  }
}

interface ClipContent {
  readonly type: string;
  /** File specifications, and whatever else stands in their place. */
  readonly files: readonly (PDFObject | undefined)[];
}

/**
 * Gathers candidates without judging them. Entries that are missing or no dictionaries may be
 * among them, because readAssets sorts those out.
 */
function contentOf(annotation: PDFDict, kind: MediaClip["kind"]): ClipContent {
  if (kind === "richMedia") return richMediaOf(annotation);
  if (kind === "screen") return { type: "", files: renditionFiles(annotation) };
  // The model is a stream directly in the annotation, not a file specification, so modelOf reads
  // it and the list of files stays empty.
  if (kind === "3d") return { type: "3D", files: [] };
  const movie = dictEntry(annotation, "Movie");
  return { type: "Video", files: movie ? [entryOf(movie, "F")] : [] };
}

function richMediaOf(annotation: PDFDict): ClipContent {
  const content = dictEntry(annotation, "RichMediaContent");
  if (!content) return { type: "", files: [] };
  // Only the first configuration is asked, for the type and, if need be, for the instances.
  const [configuration] = dictsEntry(content, "Configurations");
  const type = (configuration && textEntry(configuration, "Subtype")) ?? "";
  const files = assetTreeValues(dictEntry(content, "Assets"));
  // The instances are a second choice, for content whose asset tree is missing or gives no values.
  if (files.length > 0 || !configuration) return { type, files };
  return { type, files: Array.from(dictsEntry(configuration, "Instances"), (instance) => entryOf(instance, "Asset")) };
}

/** The keys tell nothing that the file specifications don't say. */
function assetTreeValues(root: PDFDict | null): PDFObject[] {
  const values: PDFObject[] = [];
  const seen = new Set<PDFDict>();
  const walk = (node: PDFDict, depth: number): void => {
    // The set both counts the nodes and stops a tree whose kids lead back to a node above them,
    // which would otherwise be walked again and again.
    if (depth > MAX_TREE.depth || seen.size >= MAX_TREE.nodes || seen.has(node)) return;
    seen.add(node);
    const names = arrayEntry(node, "Names");
    // Keys and values alternate, so values stand at odd places: [k0, v0, k1, v1] gives indices 1
    // and 3. A last key without a value is never reached.
    for (let index = 1; index < (names?.size() ?? 0) && values.length < MAX_TREE.values; index += 2) {
      const value = names!.lookup(index);
      if (value) values.push(value);
    }
    for (const kid of dictsEntry(node, "Kids")) {
      if (values.length >= MAX_TREE.values) return;
      walk(kid, depth + 1);
    }
  };
  if (root) walk(root, 0);
  return values;
}

function renditionFiles(annotation: PDFDict): (PDFObject | undefined)[] {
  const action = dictEntry(annotation, "A");
  const rendition = action && dictEntry(action, "R");
  const mustHonour = rendition && dictEntry(rendition, "MH");
  const bestEffort = mustHonour && dictEntry(mustHonour, "BE");
  // Gives two places in order of preference, undefined where a dictionary on the way is missing.
  return [rendition, bestEffort].map((holder) => {
    const clip = holder && dictEntry(holder, "C");
    return clip ? entryOf(clip, "D") : undefined;
  });
}

/**
 * Lists the distinct embedded files and picks the first that can be played within maxBytes. The
 * array is handed out writable because readMediaClips may add a model to it.
 */
function readAssets(files: ClipContent["files"], maxBytes: number) {
  const assets: MediaAsset[] = [];
  const seen = new Set<PDFStream>();
  let playable: PlayableMedia | null = null;
  for (const file of files.slice(0, MAX_ASSETS)) {
    const stream = file instanceof PDFDict ? embeddedStream(file) : null;
    // Two specifications can share one stream; it is listed once, under the name of the first.
    if (!(file instanceof PDFDict) || !stream || seen.has(stream)) continue;
    seen.add(stream);
    const name = textEntry(file, "UF") ?? textEntry(file, "F") ?? "";
    // These are the stored bytes, not decoded. For a compressed stream their beginning says little
    // about the media, and the ending of the name usually decides the type.
    const contents = stream.getContents();
    const mime = mediaTypeOf(contents, name);
    const asset = { name: name || "media", size: contents.length, mime };
    assets.push(asset);
    // Without a filter the stored bytes are the film or sound itself and can be handed over
    // unchanged. A filtered one is listed as an asset but not offered for playing.
    const canPlay = /^(?:video|audio)\//.test(mime) && entryOf(stream.dict, "Filter") === undefined;
    // A film over the budget doesn't end the search: a smaller one after it can still be taken.
    if (canPlay && !playable && contents.length <= maxBytes) {
      playable = { name: asset.name, mime, bytes: contents.slice() };
    }
  }
  return { assets, playable };
}

function embeddedStream(file: PDFDict): PDFStream | null {
  const embedded = dictEntry(file, "EF");
  // "F" is preferred, and "UF" is used when "F" holds no stream.
  const streams = ["F", "UF"].map((key) => embedded && entryOf(embedded, key));
  return streams.find((stream) => stream instanceof PDFStream) ?? null;
}

function modelOf(annotation: PDFDict): MediaAsset | null {
  const model = entryOf(annotation, "3DD");
  if (!(model instanceof PDFStream)) return null;
  const format = nameOrText(entryOf(model.dict, "Subtype")) ?? "U3D";
  // Whatever isn't "PRC" counts as U3D, while the name shows the format as it was read: "X" gives
  // "3D model (X)" with model/u3d.
  const mime = format === "PRC" ? "model/prc" : "model/u3d";
  return { name: `3D model (${format})`, size: model.getContentsSize(), mime };
}

/**
 * Gives an empty string for unknown types and for no type at all, so that the caller can fall back
 * to "Video" for a screen.
 */
function typeOf(mime: string): string {
  if (mime.startsWith("video/")) return "Video";
  if (mime.startsWith("audio/")) return "Sound";
  if (mime.startsWith("model/")) return "3D";
  return mime.includes("shockwave") ? "Flash" : "";
}
