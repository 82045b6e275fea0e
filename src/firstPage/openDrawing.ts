import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { hiddenByLayers } from "@quorvel/annotations/pdf/optionalContent";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { writeXfdfElement } from "@quorvel/annotations/xfdf/elements";
import { linkFromXfdf } from "@quorvel/core/links/linkRecord";
import { makeElement, type XmlElement } from "@quorvel/core/xml/guardedXml";
import { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import { cmapBaseUrl, openPdfWithRenderer } from "@quorvel/viewer/document/opening";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document";
import { RENDERER_WORKER_SCRIPT } from "@quorvel/viewer/document/renderer";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer";
import { DrawingFile } from "./drawingFile";
import { DrawingScales } from "./drawingScales";
import { FieldLooks } from "./fieldLooks";
import { Finding } from "./finding";
import type { Drawing } from "./firstDrawing";
import { LayeredStore } from "./layeredStore";
import { markupTools } from "./markupTools";
import { OwnLooks } from "./ownLooks";
import type { Talk } from "./talk";

/** The markups of a sheet that takes longer to draw don't wait for it. */
const PATIENCE_MS = 2000;
/** A page that is only passed has its text left unread. */
const TEXT_REST_MS = 400;

export type OpenDrawing = Awaited<ReturnType<typeof openDrawing>>;

/** Readies a drawing and all that is done with it; `show` brings it onto the viewer. */
export async function openDrawing(viewer: PdfViewer, drawing: Drawing, talk: Talk) {
  const file = await DrawingFile.open(drawing, talk.ask);
  const document = await openPdfWithRenderer(file.plain.slice(), {
    cMapUrl: cmapBaseUrl(),
    rendererSrc: RENDERER_WORKER_SCRIPT,
    glyphAdvances: true,
  }).catch((error: Error) => {
    throw new Error(`${file.name} could not be opened: ${error.message}`);
  });
  if (document.pageCount === 0) {
    await document.destroy();
    throw new Error(`${file.name} has no pages.`);
  }

  let changes = 0;
  let savedChanges = 0;
  const noteChange = () => {
    changes++;
    talk.changed();
  };
  const store = new LayeredStore();
  const scales = new DrawingScales(noteChange);
  const texts = new PageTextCache(document);
  const looks = new OwnLooks(document, (page) => viewer.markup.invalidate(page));
  const work = markupTools({ viewer, document, store, scales, texts, talk });
  viewer.addLayer(new FieldLooks(document));
  viewer.markup.setPictures((markup, scale) => looks.pictureOf(markup, scale));

  /** Every markup that there ever was: others in the file are none of ours to change. */
  const heldIds = new Set<string>();
  store.events.on("change", ({ added, modified, origin }) => {
    for (const { id } of added) heldIds.add(id);
    if (origin === "undo" || origin === "redo") looks.recognise([...added, ...modified.map(({ after }) => after)]);
    if (origin !== "import") noteChange();
  });

  /** The pages come at once, and the markups over them as soon as they are read. */
  async function show(): Promise<boolean> {
    await viewer.open(document);
    await Promise.race([viewer.whenFirstPainted, new Promise((resolve) => setTimeout(resolve, PATIENCE_MS))]);
    try {
      const { xfdf, appearances, optional } = await readPdfAnnotations(file.plain);
      const userUnitOf = (page: number) => document.geometry(page).userUnit;
      const { annotations, other } = xfdf ? readXfdf(xfdf, { userUnitOf }) : { annotations: [], other: [] };
      scales.read(other, document.pageCount);
      store.hide(await hiddenMarkups(document, optional));
      store.add(annotations, { origin: "import", keepDates: true });
      looks.read(appearances, (id) => store.get(id));
      return true;
    } catch {
      talk.tell(`The markups in ${file.name} can't be read. They stay in the file as they are.`);
      return false;
    }
  }
  /** Text can be selected at once where the person stays. */
  let textTimer: ReturnType<typeof setTimeout>;
  function readTextSoon(): void {
    clearTimeout(textTimer);
    textTimer = setTimeout(() => void texts.get(viewer.currentPage).catch(() => {}), TEXT_REST_MS);
  }

  let shown: Promise<boolean> | null = null;
  let isShown = false;

  async function save(): Promise<void> {
    const isRead = await shown;
    const included = changes;
    const markups = store.all();
    const unchanged = new Set(markups.filter((markup) => looks.isUnchanged(markup)));
    const message = await file.save(markups, {
      heldIds,
      keepOwn: (markup) => unchanged.has(markup),
      ...(isRead && {
        other: [...scales.elements(), ...withoutAnnotation(markups)],
        viewports: scales.changedViewports((page) => document.geometry(page)),
      }),
    });
    if (message === null) {
      savesAgain = false; // nobody is asked the same again
      return;
    }
    savedChanges = included;
    looks.keepOnly(unchanged);
    talk.mention(message);
  }

  let saving: Promise<void> | null = null;
  let savesAgain = false;
  /** What was drawn while one save ran is left to the next, when that was asked for. */
  async function saveAll(): Promise<void> {
    do {
      savesAgain = false;
      await save();
    } while (savesAgain && changes !== savedChanges);
  }

  return {
    ...work,
    viewer,
    document,
    store,
    /** It changes when the drawing is saved under another. */
    get name(): string {
      return file.name;
    },
    finding: new Finding(viewer, texts, document.pageCount, talk),
    async show(): Promise<void> {
      shown ??= show();
      await shown;
      isShown = true;
      readTextSoon();
      viewer.events.on("page-changed", readTextSoon);
      talk.changed();
    },
    /** Whether the file's markups are there too. */
    get isShown(): boolean {
      return isShown;
    },
    get isUnsaved(): boolean {
      return changes !== savedChanges;
    },
    /** One save at a time. Never fails: the person is told. */
    save(): Promise<void> {
      savesAgain = saving !== null;
      saving ??= saveAll()
        .catch((error: Error) => talk.tell(error.message))
        .finally(() => {
          saving = null;
          talk.changed();
        });
      return saving;
    },
    close: () => document.destroy(),
  };
}

/** The markups that PDF has no annotation for, such as marks for redaction: the file keeps them beside the others. */
function withoutAnnotation(markups: readonly Annotation[]): XmlElement[] {
  const isKept = (markup: Annotation) =>
    markup.type === "redact" || (markup.type === "unknown" && !linkFromXfdf(markup.element));
  const elements = markups.filter(isKept).map((markup) => writeXfdfElement(markup));
  return elements.length > 0 ? [makeElement("annots", [], elements)] : [];
}

async function hiddenMarkups(
  { rendererDocument }: PdfDocument,
  memberships: Parameters<typeof hiddenByLayers<string>>[0],
): Promise<Set<string>> {
  const layers = await rendererDocument.getOptionalContentConfig();
  return hiddenByLayers(memberships, (id) => layers.getGroup(id)?.visible);
}
