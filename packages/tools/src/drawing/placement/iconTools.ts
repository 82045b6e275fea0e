/*
 * Places notes at the point where the pointer is let go, either plain or as markers of a count.
 * IconTool holds the press from startPress to release, then creates and commits the note. What
 * differs between the tools comes from noteFields, which release calls last, so that its values
 * win over the common ones. CountTool adds the group there, and StyledCountTool adds the marker's
 * style to that.
 */
import {
  type CountStyle,
  countStyleOnPage,
  DEFAULT_COUNT_STYLE,
} from "@quorvel/annotations/model/data-records/countStyle";
import { TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { NoteMarkup } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { changesSelection } from "../../selection/markupSelection";
import { DrawingTool, type DrawingToolDefaults, type DrawingToolOptions } from "../base/drawingTool";

export interface IconToolOptions extends DrawingToolOptions {
  readonly icon?: string;
}

/**
 * The count is required, so each tool has to say whether its notes are counted.
 */
type NoteFields = Pick<NoteMarkup, "count"> & Partial<Pick<NoteMarkup, "data">>;

/** The base of the tools that place a note where the pointer is let go. */
abstract class IconTool extends DrawingTool {
  readonly #icon: string;
  #press: { readonly page: number; readonly point: Point } | null = null;

  constructor(defaults: DrawingToolDefaults & { readonly icon: string }, options: IconToolOptions = {}) {
    // Snapping is off unless the defaults of a subclass or the options say otherwise.
    super({ snap: false, ...defaults }, options);
    this.#icon = options.icon ?? defaults.icon;
  }

  protected noteFields(_page: number): NoteFields {
    return { count: null };
  }

  override get inProgress(): boolean {
    return this.#press !== null;
  }

  protected override startPress(pointer: ViewerPointer): void {
    const { page } = pointer;
    if (page !== null) this.#press = { page, point: this.placePoint(pointer, page) };
  }

  /** Keeps the snap mark under the pointer. */
  protected override drag(pointer: ViewerPointer): void {
    // Called for its effect on the snap mark; release works the point out again.
    this.#pointAt(pointer);
  }

  protected override release(pointer: ViewerPointer): void {
    const page = this.#press?.page;
    // Has to run before resetDrawing, because it reads the press.
    const position = this.#pointAt(pointer);
    // Compared with undefined, since page 0 is a valid page.
    if (page === undefined || !position) return;
    this.resetDrawing();
    this.setSnap(null);
    const note = this.create("text", {
      ...this.styleFields(page),
      page,
      position,
      icon: this.#icon,
      open: false,
      state: null,
      stateModel: null,
      ...this.noteFields(page),
    });
    this.setDraft(note);
    this.commit(note);
  }

  protected override resetDrawing(): void {
    this.#press = null;
  }

  /** A click on a selected markup has moved nothing: whoever has just placed a photo puts a note on it. */
  override tap(pointer: ViewerPointer): void {
    // forgetConsumedTap comes first so that it runs at each tap, even when a later condition
    // fails.
    const isFree = !this.forgetConsumedTap() && !this.inProgress && this.context !== null;
    const hit = isFree && this.createOverAnnotations && !changesSelection(pointer) ? this.topHit(pointer) : null;
    // Selected notes are left out, so a second click on one doesn't put another on top of it but
    // is handled as a usual tap.
    if (hit && hit.type !== "text" && this.context?.selection.has(hit.id)) {
      this.beginDrawing(pointer);
      this.release(pointer);
    } else if (isFree) super.tap(pointer);
  }

  #pointAt(pointer: ViewerPointer): Point | undefined {
    // Off the page of the press the point of the press is used, so a note can't land on another
    // page. Without a press the result is undefined.
    const onPage = this.#press?.page === pointer.page && pointer.pdf;
    return onPage ? this.placePoint(pointer, this.#press!.page) : this.#press?.point;
  }
}

export class NoteTool extends IconTool {
  constructor(options: IconToolOptions = {}) {
    super({ name: "note", icon: "Comment" }, options);
  }
}

export interface CountToolOptions extends IconToolOptions {
  /** What is counted; by default the tool's name. */
  readonly group?: string;
}

export class CountTool extends IconTool {
  readonly #group: string;

  constructor({ group, ...options }: CountToolOptions = {}) {
    super({ name: "count", icon: "Check" }, options);
    // Tools with different names thus count separately unless they are given the same group.
    this.#group = group ?? this.name;
  }

  get group(): string {
    return this.#group;
  }

  protected override noteFields(_page: number): NoteFields {
    return { count: { group: this.#group } };
  }
}

export interface StyledCountToolOptions extends CountToolOptions {
  readonly countStyle?: CountStyle;
}

export class StyledCountTool extends CountTool {
  #countStyle: CountStyle;

  constructor({ countStyle = DEFAULT_COUNT_STYLE, ...options }: StyledCountToolOptions = {}) {
    super(options);
    this.#countStyle = countStyle;
  }

  get countStyle(): CountStyle {
    return this.#countStyle;
  }

  /**
   * Changes only notes placed later, as the style is read at the release.
   */
  setCountStyle(style: CountStyle): void {
    this.#countStyle = style;
  }

  protected override noteFields(page: number): NoteFields {
    // Sizes on paper become units of the page: a pageSize of 20 is stored as 10 where the user
    // unit is 2. The spread below gives each note a style object of its own.
    const countStyle = countStyleOnPage(this.#countStyle, this.context?.page(page)?.userUnit);
    return { ...super.noteFields(page), data: { [TAKEOFF_KEYS.countStyle]: { ...countStyle } } };
  }
}
