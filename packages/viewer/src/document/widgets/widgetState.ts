import { WorkQueue } from "@quorvel/core/events/workQueue";
import { dropDocumentFonts } from "@quorvel/fonts/pdf-fonts/document-fonts/fontCache";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { WIDGET_LIMITS } from "../../widget-looks/icon-looks/widgetLimits";
import { DerivedDocuments } from "./derivedDocuments";
import { AppearanceCache } from "./pictureCache";
import type { AppearancePicture, MarkupAppearance, WidgetAppearance } from "./widgetRecords";

type PicturesById<Pictures> = ReadonlyMap<string, Pictures>;

const MARKUP_CACHE = { entries: 96, pixels: 32e6 };
const WIDGET_CACHE = { entries: WIDGET_LIMITS.cacheEntries, pixels: WIDGET_LIMITS.maxCachedPixels };
const BUTTON_CACHE = { entries: WIDGET_LIMITS.cacheEntries, pixels: Number.POSITIVE_INFINITY };

/** What an open drawing remembers of its widgets and of the pictures of appearances. */
export class WidgetState {
  /** The keys begin with the page. */
  readonly markupPictures = new AppearanceCache<MarkupAppearance | null>(MARKUP_CACHE, (picture) =>
    pixelsOf([picture]),
  );
  readonly widgetPictures = new AppearanceCache<PicturesById<WidgetAppearance>>(WIDGET_CACHE, (widgets) =>
    pixelsOf([...widgets.values()].flatMap((pictures) => Object.values(pictures))),
  );
  readonly buttonPictures = new AppearanceCache<PicturesById<AppearancePicture>>(BUTTON_CACHE, (buttons) =>
    pixelsOf([...buttons.values()]),
  );
  readonly derivedDocuments = new DerivedDocuments();
  /** Readers of what the widgets of a page need, in a file that is read by ranges. */
  readonly rangedReaders = new Map<number, Promise<PdfObjects | null>>();
  /** Resolves when the ranged reader, which does one thing at a time, is free. */
  readonly rangedReading = new WorkQueue();
  /** The full name of the field of each field and widget id. */
  fieldNames: Promise<ReadonlyMap<string, string>> | null = null;

  /** Follows the pages after an edit. `newPages` gives the new index of each page that is kept. */
  movePages(newPages: ReadonlyMap<number, number>): void {
    this.markupPictures.rename((key) => {
      const [page] = key.split(":", 1);
      const moved = newPages.get(Number(page));
      return moved === undefined ? null : `${moved}${key.slice(page.length)}`;
    });
    this.widgetPictures.clear();
    this.buttonPictures.clear();
    this.#dropReaders();
    void this.derivedDocuments.clear();
  }

  async destroy(): Promise<void> {
    this.#dropReaders();
    await this.derivedDocuments.close();
  }

  #dropReaders(): void {
    for (const reader of this.rangedReaders.values())
      void reader.then((objects) => objects && dropDocumentFonts(objects));
    this.rangedReaders.clear();
  }
}

function pixelsOf(pictures: readonly (AppearancePicture | null)[]): number {
  return pictures.reduce((sum, picture) => sum + (picture ? picture.width * picture.height : 0), 0);
}
