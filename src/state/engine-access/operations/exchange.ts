import type { HideMode } from "@app/model/measuring/rules/leftOutMarkups";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { XfdfContents } from "@quorvel/annotations/xfdf/documents";
import type { XmlElement } from "@quorvel/core/guardedXml";

/** Markups in and out of XFDF, and those that the file brought along. */
export interface ExchangeOperations {
  /**
   * Reads the markups of the file in front into its store, once in its life, and gives how many there were. A failure is
   * shown and noted on the drawing: its saves then leave the file's own markups alone.
   */
  importPdfMarkups(): Promise<number>;
  /**
   * Adds the markups of an XFDF text, with what else it says of the drawing, and gives how many that are to people: a count is
   * one, answers included. With `replaceElements` page scales, viewports, matchlines and columns that the text doesn't tell of
   * go. The drawing isn't noted as changed: that is for who asked. With `undoable` one undo brings the markups back as they
   * were. Sentences about what can't be read are shown, unless `tell` takes them.
   */
  importXfdf(
    xfdf: string,
    options?: {
      readonly replaceElements?: boolean;
      readonly undoable?: boolean;
      readonly tell?: (sentences: string) => void;
    },
  ): Promise<number>;
  /**
   * As `importXfdf`, but afterwards the drawing holds what the text holds, and else only what the person did meanwhile:
   * `touched` has those markups by id, as they are now, and null for deleted ones. They never leave the drawing.
   */
  replaceMarkups(xfdf: string, touched?: ReadonlyMap<string, Annotation | null>): Promise<number>;
  /** Reads markups in the units of the drawing's pages. Fails on a text that is not XFDF. */
  readXfdfForDocument(xfdf: string): XfdfContents;
  /** Without a mode hidden markups are written, too. With `only`, no others than these, and all that lies beside them. */
  exportXfdf(hideMode?: HideMode | null, only?: ReadonlySet<string>): string;
  /** Everything that the drawing in front holds at the call. The page goes on answering while thousands are written. */
  exportXfdfInSlices(): Promise<string>;
  /** An XFDF text of the drawing in front with comments on measurements and pictures of stamps where others look for them. */
  xfdfForOthers(xfdf: string): Promise<string>;
  /** Scales, viewports and such of the drawing in front, as they are now. */
  elementsBesideMarkups(): readonly XmlElement[];
}
