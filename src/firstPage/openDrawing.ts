import { hiddenByLayers } from "@quorvel/annotations/pdf/optionalContent";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { markupFileBytes } from "@quorvel/pdf/files/pageExtract";
import { PdfObjects } from "@quorvel/pdf/objects/reader";
import { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import { cmapBaseUrl, openPdfWithRenderer } from "@quorvel/viewer/document/opening";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document";
import { RENDERER_WORKER_SCRIPT } from "@quorvel/viewer/document/renderer";
import { wholeReadAllowed } from "@quorvel/viewer/rendering/memoryBudget";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer";
import { damagedText, wholeBytes } from "../adapter/documents/lifecycle/fileBytes";
import { SteadyFile } from "../adapter/documents/lifecycle/steadyFile";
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
  const { source, file, document } = await openFile(drawing, talk);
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
      const { bytes } = await markupFileBytes(file.plain, document.pageCount, () => wholeBytes(source!));
      if (bytes !== file.plain) await document.takeGeometryFrom(PdfObjects.open(bytes));
      const { xfdf, appearances, optional } = await readPdfAnnotations(bytes);
      const userUnitOf = (page: number) => document.geometry(page).userUnit;
      const { annotations, other } = xfdf ? readXfdf(xfdf, { userUnitOf }) : { annotations: [], other: [] };
      scales.read(other, document.pageCount);
      store.hide(await hiddenMarkups(document, optional));
      const added = store.add(annotations, { origin: "import", keepDates: true });
      file.noteRead(added);
      looks.read(appearances, (id) => store.get(id));
      return true;
    } catch {
      if (!isClosed) talk.tell(`The markups in ${file.name} can't be read. They stay in the file as they are.`);
      return false;
    }
  }
  /** Early pictures of heavy sheets need the file's objects, which may come later. A huge file is never held. */
  async function readWhole(): Promise<void> {
    if (source && wholeReadAllowed(source.size)) await document.adoptBytes(await wholeBytes(source));
  }
  /** Text can be selected at once where the person stays. */
  let textTimer: ReturnType<typeof setTimeout>;
  function readTextSoon(): void {
    clearTimeout(textTimer);
    textTimer = setTimeout(() => void texts.get(viewer.currentPage).catch(() => {}), TEXT_REST_MS);
  }

  let shown: Promise<boolean> | null = null;
  let isShown = false;
  let isClosed = false;

  async function save(): Promise<void> {
    const isRead = await shown;
    const included = changes;
    const markups = store.all();
    const unchanged = new Set(markups.filter((markup) => looks.isUnchanged(markup)));
    const message = await file.save(markups, {
      heldIds,
      keepOwn: (markup) => unchanged.has(markup),
      ...(isRead && {
        other: scales.elements(),
        viewports: scales.changedViewports((page) => document.geometry(page)),
      }),
    });
    if (message === null) {
      savesAgain = false; // nobody is asked the same again
      return;
    }
    savedChanges = included;
    looks.noteSaved(markups, unchanged);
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
      if (file.breaksOff) talk.tell(`The end of ${file.name} is missing. Sheets may be lost or incomplete.`);
      void readWhole().catch(() => {}); // what can be read goes on being shown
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
    /** The save that runs. */
    get saving(): Promise<void> | null {
      return saving;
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
    close(): Promise<void> {
      isClosed = true;
      source?.close();
      return document.destroy();
    },
  };
}

/** Fails with a sentence, and leaves nothing open. */
async function openFile(drawing: Drawing, talk: Talk) {
  const { name } = drawing;
  const lost = new AbortController();
  const lostMessage = `${name} can't be read any more. It may have been moved or changed: open it again.`;
  const source =
    drawing.file &&
    new SteadyFile(drawing.file, () => {
      lost.abort();
      talk.tell(lostMessage);
    });
  try {
    const file = await DrawingFile.open({ ...drawing, file: source }, talk.ask);
    const document = await openPdfWithRenderer(file.shown, {
      signal: lost.signal,
      staysRanged: true,
      cMapUrl: cmapBaseUrl(),
      rendererSrc: RENDERER_WORKER_SCRIPT,
      glyphAdvances: true,
    }).catch(() => {
      throw new Error(damagedText(name));
    });
    // A file that had to be read whole isn't read any more.
    if (document.pageCount > 0) return { source: file.plain === source ? source : undefined, file, document };
    await document.destroy();
    throw new Error(`${name} has no pages.`);
  } catch (error) {
    source?.close();
    throw lost.signal.aborted ? new Error(lostMessage) : error;
  }
}

async function hiddenMarkups(
  { rendererDocument }: PdfDocument,
  memberships: Parameters<typeof hiddenByLayers<string>>[0],
): Promise<Set<string>> {
  const layers = await rendererDocument.getOptionalContentConfig();
  return hiddenByLayers(memberships, (id) => layers.getGroup(id)?.visible);
}
