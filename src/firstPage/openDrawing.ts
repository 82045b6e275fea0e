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
import { Finding } from "./finding";
import type { Drawing } from "./firstDrawing";
import { LayeredStore } from "./layeredStore";
import { markupTools } from "./markupTools";
import { OwnLooks } from "./ownLooks";
import type { Talk } from "./talk";

/** The markups of a sheet that takes longer to draw don't wait for it. */
const PATIENCE_MS = 2000;

export type OpenDrawing = Awaited<ReturnType<typeof openDrawing>>;

/** Readies a drawing and all that is done with it; `show` brings it onto the viewer. */
export async function openDrawing(viewer: PdfViewer, drawing: Drawing, talk: Talk) {
  const file = await DrawingFile.open(drawing, (wasWrong) => {
    const text = wasWrong ? "That is not the password. Try again" : `${drawing.name} needs a password`;
    return talk.ask({ text, field: "password", agree: "Open" });
  });
  const document = await openPdfWithRenderer(file.plain.slice(), {
    cMapUrl: cmapBaseUrl(),
    rendererSrc: RENDERER_WORKER_SCRIPT,
    glyphAdvances: true,
  });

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
  viewer.markup.setPictures((markup, scale) => looks.pictureOf(markup, scale));

  /** Every markup that there ever was: others in the file are none of ours to change. */
  const heldIds = new Set<string>();
  store.events.on("change", ({ added, origin }) => {
    for (const { id } of added) heldIds.add(id);
    if (origin !== "import") noteChange();
  });

  /** The pages come at once, and the markups over them as soon as they are read. */
  async function show(): Promise<boolean> {
    await viewer.open(document);
    await Promise.race([viewer.whenFirstPainted, new Promise((resolve) => setTimeout(resolve, PATIENCE_MS))]);
    try {
      const { xfdf, appearances, optional } = await readPdfAnnotations(file.plain);
      const { annotations, other } = xfdf ? readXfdf(xfdf) : { annotations: [], other: [] };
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
  let shown: Promise<boolean> | null = null;
  let isShown = false;

  async function save(): Promise<void> {
    const isRead = await shown;
    const included = changes;
    const message = await file.save(store.all(), {
      heldIds,
      keepOwn: (markup) => looks.isUnchanged(markup),
      ...(isRead && {
        other: [...scales.elements(), ...withoutAnnotation(store.all())],
        viewports: scales.changedViewports((page) => document.geometry(page)),
      }),
    });
    if (message === null) return;
    savedChanges = included;
    talk.mention(message);
  }

  let saving: Promise<void> | null = null;
  return {
    ...work,
    viewer,
    document,
    store,
    name: file.name,
    finding: new Finding(viewer, texts, document.pageCount, talk),
    async show(): Promise<void> {
      shown ??= show();
      await shown;
      isShown = true;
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
      saving ??= save()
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
