import type { Annotation, ReviewStatus } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { RichTextRun } from "@quorvel/annotations/rich-text/runs/richTextRun";
import type { PastePosition } from "./clipboard";

/** A change of markups as the interface asks for it. What is absent stays; colours are "#rrggbb". */
export interface MarkupEdit {
  readonly color?: string;
  readonly width?: number;
  readonly opacity?: number;
  /** Null for none. */
  readonly fill?: string | null;
  /** Of free texts. */
  readonly fontSize?: number;
  readonly dashed?: boolean;
  /** Of lines and polylines. */
  readonly startArrow?: boolean;
  readonly endArrow?: boolean;
  readonly subject?: string;
  readonly author?: string;
  readonly contents?: string;
  readonly richContents?: string | null;
  readonly layer?: string;
  readonly locked?: boolean;
  readonly status?: ReviewStatus;
  /** Of dynamic stamps. */
  readonly stampStatus?: string;
}

/** Everything that changes markups of the drawing in front as a person's work. All but the queries throw without one. */
export interface EditOperations {
  /** Null while no drawing is in front. */
  annotationStore(): AnnotationStore | null;

  updateMarkups(ids: readonly string[], edit: MarkupEdit): void;
  /** What `updateMarkups` would make of a markup. */
  markupWithEdit(markup: Annotation, edit: MarkupEdit): Annotation;
  addReply(id: string, text: string, author: string, rich?: readonly RichTextRun[] | null): void;
  deleteReply(id: string): void;
  toggleReaction(id: string, emoji: string, author: string): void;

  /** Gives how many markups went, answers included. */
  deleteSelected(): number;
  /** The copies lie a little beside and are selected. Gives how many there are. */
  duplicateSelected(): number;
  /** Gives how many markups are in the group. */
  groupSelected(): number;
  /** False when nothing of it may be changed. */
  ungroupSelected(): boolean;
  /** Each gives how many markups there were. */
  copySelected(): number;
  /** Without a position they land beside their old place, on the page in view. */
  paste(position?: PastePosition | null): number;

  undo(): void;
  redo(): void;

  /** The current user may edit every selected markup, locked or not. */
  selectionMayEdit(): boolean;
  /** Markups are being moved or shaped this moment. */
  markupDragging(): boolean;

  /** A markup that came from elsewhere as it goes into the store: its text fitted, its measurement labelled. */
  prepareIncomingMarkup(markup: Annotation): Annotation;
}
