/*
 * Rewrites a document in place so that it keeps to the rules for archive files, and notes much of
 * what it changed in the given fixes. Catalog, layers and markups are settled first, then one walk
 * over the dictionaries strips actions, image and form entries, graphics settings and font faults.
 * Page content, spot colours and, for part 3b, attachments come last. Most steps delete through
 * one helper that tells whether the entry was there, so a note is made just for a real removal.
 */
import {
  dictEntry,
  dictsEntry,
  entryOf,
  nameEntry,
  numberEntry,
} from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFStream,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { interpolationCuts } from "../../content/pictures/smoothedImages";
import { applyCuts } from "../../content/rewriting/cuts";
import { rewriteContent } from "../../content/rewriting/rewriteContent";
import { forEachDictionary } from "../../content/streams/dictionaryWalk";
import {
  FLAGS,
  hasTriggers,
  isForbiddenAction,
  isOddHalftone,
  isTransferFunction,
  unlistedLayers,
} from "../../files/document-facts/archiveRules";
import type { PdfAPart } from "../../files/document-facts/checkReport";
import { arrayEntry, inheritedEntry, textEntry } from "../../frame/dictionaryEntries";
import { LayerStates } from "../../hidden-information/layerStates";
import { removeActionsWhere } from "../../hidden-information/sanitise/removeActions";
import { layerConfigurations, layerGroups } from "../../layers/groupLists";
import { setHiddenLayers } from "../../layers/layerConfigs";
import { settleFont } from "./archiveFonts";
import { describeAttachments } from "./attachmentDescriptions";
import type { Fixes } from "./fixes";
import { removeMarkups } from "./markupRemoval";
import { describeSpots } from "./spotDescriptions";

/** Takes out what files for keeping may not hold, as far as nothing looks different without it. */
export function cleanForArchive(document: PDFDocument, part: PdfAPart, fixes: Fixes): void {
  cleanCatalog(document.catalog, fixes);
  const properties = dictEntry(document.catalog, "OCProperties");
  if (properties) settleLayers(document, properties);
  cleanMarkups(document, fixes);
  // Actions can hang on stream dictionaries too, so they are cleaned before the two kinds part
  // ways.
  forEachDictionary(document, (dict, _, stream) => {
    cleanActions(dict, fixes);
    if (stream) cleanStream(dict);
    else cleanDictionary(dict, fixes);
  });
  // The walk changes dictionaries; smoothing that is asked for within the content itself has to be
  // cut from its text.
  rewriteContent(document, (text) => applyCuts(text, interpolationCuts(text)));
  describeSpots(document, fixes);
  if (part === "3b") describeAttachments(document, fixes);
}

/** Deletes an entry; false when there was none. */
function drop(dict: PDFDict | null, key: string): boolean {
  // Takes null, so callers can pass the result of a lookup without checking it.
  return dict?.delete(PDFName.of(key)) ?? false;
}

function cleanCatalog(catalog: PDFDict, fixes: Fixes): void {
  // The order matters: the entry is dropped only once it is known to be forbidden, so an opening
  // action that merely leads to a page can stay.
  if (isForbiddenAction(entryOf(catalog, "OpenAction")) && drop(catalog, "OpenAction")) {
    fixes.note("Opening script removed");
  }
  if (drop(dictEntry(catalog, "Names"), "JavaScript")) fixes.note("Document scripts removed");
  for (const key of ["NeedsRendering", "Requirements"]) drop(catalog, key);
  drop(dictEntry(catalog, "Names"), "AlternatePresentations");
  drop(catalog, "Version"); // the start of the file tells it
  const form = dictEntry(catalog, "AcroForm");
  if (drop(form, "XFA")) fixes.note("XFA form data removed");
  drop(form, "NeedAppearances");
}

/** Each configuration needs a name, and a list with every layer in it. None may switch layers by itself. */
function settleLayers(document: PDFDocument, properties: PDFDict): void {
  const defaults = dictEntry(properties, "D");
  if (defaults?.has(PDFName.of("AS"))) {
    // Has to come before AS is dropped below: the layers found hidden now are written into the
    // default configuration, so that they stay hidden without the automatic switching.
    const { hidden } = new LayerStates(document);
    setHiddenLayers(defaults, layerGroups(properties), (layer) => hidden.has(layer));
  }
  layerConfigurations(properties).forEach((configuration, index) => {
    if (textEntry(configuration, "Name") === null) {
      // Without names of their own, the first configuration becomes "Default" and the third
      // "Configuration 2".
      configuration.set(PDFName.of("Name"), textString(index === 0 ? "Default" : `Configuration ${index}`));
    }
    drop(configuration, "AS");
    const missing = unlistedLayers(properties, configuration);
    // A configuration without an Order list gets none here.
    for (const layer of missing) arrayEntry(configuration, "Order")?.push(layer);
  });
}

/**
 * One of these flags is enough to count as hidden.
 */
const HIDDEN = FLAGS.invisible | FLAGS.hidden | FLAGS.noView;

function cleanMarkups(document: PDFDocument, fixes: Fixes): void {
  const isPopup = (markup: PDFDict) => nameEntry(markup, "Subtype") === "Popup";
  const isHidden = (markup: PDFDict) => ((numberEntry(markup, "F") ?? 0) & HIDDEN) !== 0;
  for (const { node } of document.getPages()) {
    for (const markup of dictsEntry(node, "Annots")) {
      // Popups are passed over here and in the removal below, whatever their flags say.
      if (!isPopup(markup) && !isHidden(markup)) settleMarkup(markup, fixes);
    }
  }
  removeMarkups(document, (markup) => !isPopup(markup) && isHidden(markup), "Hidden markups removed", fixes);
}

function settleMarkup(markup: PDFDict, fixes: Fixes): void {
  const flags = numberEntry(markup, "F") ?? 0;
  // Other flags keep their value. With the standard bits, 256 (toggle no view) becomes 4 (print),
  // while 4 stays as it is and brings no note.
  const shown = (flags | FLAGS.print) & ~FLAGS.toggleNoView;
  if (shown !== flags) {
    markup.set(PDFName.of("F"), markup.context.obj(shown));
    fixes.note("Markups set to print");
  }
  const looks = dictEntry(markup, "AP");
  if (!looks) return;
  // The looks for a pressed button and for a pointer above it go; the normal one under N remains.
  drop(looks, "D");
  drop(looks, "R");
  settleLook(markup, looks);
}

/**
 * AS is here the state that a markup is in, unlike the AS of layer configurations above, which
 * switches layers.
 */
const [NORMAL, STATE] = [PDFName.of("N"), PDFName.of("AS")];
const PUSH_BUTTON = 1 << 16;

/** Buttons have a look for each of their states, all others a single one. */
function settleLook(markup: PDFDict, looks: PDFDict): void {
  // A dictionary holds one look per state, a stream is itself the look.
  const look = looks.lookup(NORMAL);
  const isButton = inheritedEntry(markup, "FT") === PDFName.of("Btn");
  if (look instanceof PDFDict) {
    if (isButton) settleStates(markup, look);
    else keepShownState(markup, looks, look);
  } else if (look instanceof PDFStream && isButton && isPushButton(markup)) {
    // The single look is wrapped as the one state "Shown", which the markup then names, so the
    // button looks as before. It is taken with get, not lookup, to keep a reference to the stream
    // instead of the stream itself.
    looks.set(NORMAL, markup.context.obj({ Shown: looks.get(NORMAL)! }));
    markup.set(STATE, PDFName.of("Shown"));
  }
}

function isPushButton(button: PDFDict): boolean {
  // The flags may stand on a parent field; without them the button is no push button.
  const flags = inheritedEntry(button, "Ff");
  return flags instanceof PDFNumber && Boolean(flags.asNumber() & PUSH_BUTTON);
}

function keepShownState(markup: PDFDict, looks: PDFDict, states: PDFDict): void {
  const state = markup.lookup(STATE);
  const shown = state instanceof PDFName && states.get(state);
  // With the state On and the looks On and Off, N becomes the look of On. Without a state, or a
  // look for it, nothing changes.
  if (shown) looks.set(NORMAL, shown);
}

/** A button names the state that it is in, and has a look for it, be it an empty one. */
function settleStates(button: PDFDict, looks: PDFDict): void {
  const { context } = button;
  // Goes before the check below, so that a state whose look is no stream counts as having none and
  // gets an empty one.
  for (const [state, look] of looks.entries()) if (!(context.lookup(look) instanceof PDFStream)) looks.delete(state);
  if (!(button.lookup(STATE) instanceof PDFName)) button.set(STATE, PDFName.of("Off"));
  // Can't fail on the type: the line above has put a name there if there was none.
  const state = button.lookup(STATE, PDFName);
  if (looks.has(state)) return;
  const empty = context.stream("", { Type: "XObject", Subtype: "Form", BBox: [0, 0, 1, 1] });
  looks.set(state, context.register(empty));
}

function cleanActions(dict: PDFDict, fixes: Fixes): void {
  if (hasTriggers(dict) && drop(dict, "AA")) fixes.note("Trigger actions removed");
  const isWidget = nameEntry(dict, "Subtype") === "Widget";
  // Widgets lose every action that is tested here, others just the forbidden kinds.
  const isUnwanted = (action: PDFObject | undefined) => isWidget || isForbiddenAction(action);
  fixes.note("Forbidden actions removed", removeActionsWhere(dict, isUnwanted));
}

/**
 * The null stands for images that name no intent: they have nothing to drop.
 */
const INTENTS = ["AbsoluteColorimetric", "RelativeColorimetric", "Saturation", "Perceptual", null];

function cleanStream(dict: PDFDict): void {
  const subtype = nameEntry(dict, "Subtype");
  if (subtype === "Image" && !INTENTS.includes(nameEntry(dict, "Intent"))) drop(dict, "Intent");
  if (subtype === "Image") for (const key of ["Interpolate", "Alternates", "OPI"]) drop(dict, key);
  if (subtype === "Form") for (const key of ["OPI", "Ref"]) drop(dict, key);
}

function cleanDictionary(dict: PDFDict, fixes: Fixes): void {
  if (isTransferFunction(dict, "TR") && drop(dict, "TR")) fixes.note("Transfer functions removed");
  // Unlike TR, this entry can say Default, which leaves the device's own transfer in force, so it
  // is replaced and not dropped.
  if (isTransferFunction(dict, "TR2")) dict.set(PDFName.of("TR2"), PDFName.of("Default"));
  if (isOddHalftone(dict) && drop(dict, "HT")) fixes.note("Halftones removed");
  drop(dict, "HTP");
  // Called for dictionaries of all kinds: it picks out fonts and their descriptors by their
  // entries, and the walk brings it both.
  settleFont(dict);
}
