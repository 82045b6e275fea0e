import { newId } from "@quorvel/annotations/model/markupRecord";
import type { PageRotation } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { rectCentre, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { cssFont } from "@quorvel/fonts/measuring/text-width/cssFont";
import type { PageWidget, WidgetAppearance } from "@quorvel/viewer/document/widgets/widgetRecords";
import { FIELD_LINE_HEIGHT, fieldFamilyOf, lineSize, USUAL_FIELD_SIZE } from "../fieldFonts";
import { hasUnknownFormat } from "../model/displayFormat";
import {
  chosenOf,
  type FormField,
  hasFlag,
  isFillable,
  isPressed,
  isSameValue,
  isToggle,
  listOf,
  onStateOf,
} from "../model/formField";
import type { FormModel } from "../model/formModel";
import { haveSameLetters } from "../sameLetters";

type Entry = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/** Wide letters of the font that comb fields are typed in, in font sizes. */
const CELL_LETTER = 0.6;

/** A verdict on a digital signature. */
export interface SignatureNote {
  readonly badge: "valid" | "unknown" | "invalid" | "unsigned";
  /** What people read where they point at the field. */
  readonly text: string;
}

interface ControlOptions {
  /** Points of paper for each unit of its page. */
  readonly userUnit: number;
  readonly isReadOnly?: boolean;
  readonly signatureOf?: (field: string) => SignatureNote | null;
  /** Somebody typed something that the field doesn't take; the text says why, or what it does take. */
  readonly onFault?: (text: string) => void;
}

/**
 * One place of a field on its page, in points of paper: what people type into. While it shows what the file has, the file's
 * own picture is seen through it.
 */
export class FieldControl {
  readonly element = document.createElement("div");
  readonly #entry: Entry | null;
  /** The text that stood there when the field was entered. */
  #found = "";
  /** The browser has just taken back what was typed here, and can put it back. */
  #isTakenBack = false;

  constructor(
    private readonly model: FormModel,
    readonly widget: PageWidget,
    private readonly options: ControlOptions,
  ) {
    const { element } = this;
    element.className = "qv-field";
    element.dataset.widgetId = widget.id;
    const field = this.#field;
    element.toggleAttribute("data-push", field?.type === "button");
    this.#entry = field && !isPressed(field) ? this.#makeEntry(field) : null;
    if (this.#entry) element.append(this.#entry);
    else if (!options.isReadOnly) {
      element.tabIndex = 0;
      element.role = "button";
      element.ariaLabel = this.#name;
      element.title = field?.type === "signature" ? "Sign here" : (widget.tooltip ?? "");
    }
    this.#place();
    this.refresh();
  }

  get #field(): FormField | null {
    return this.model.field(this.widget.fieldName);
  }

  get #name(): string {
    const { tooltip, buttonFace, fieldName } = this.widget;
    return tooltip || buttonFace?.caption || fieldName;
  }

  /** Also where people only learn why it takes nothing. */
  get isFillable(): boolean {
    const field = this.#field;
    return (!this.options.isReadOnly || this.#lock !== null) && field !== null && isFillable(field);
  }

  get #lock(): string | null {
    return this.model.lockOf(this.widget.fieldName);
  }

  /** Whether the file's picture of it no longer tells what it holds. */
  get isChanged(): boolean {
    const field = this.#field;
    return field !== null && !isSameValue(field, field.value, field.stored);
  }

  /** Whether it is seen in place of the file's picture. */
  get isShown(): boolean {
    const field = this.#field;
    if (!field || isPressed(field)) return false;
    if (!this.model.hasPicture(this.widget.id)) return true;
    const isTyping = this.#entry !== null && document.activeElement === this.#entry;
    const hasNoPicture = this.widget.appearance?.normal !== true && chosenOf(field).length > 0;
    return this.isChanged || ((isTyping || hasNoPicture || this.#isPictureOld(field)) && !isToggle(field));
  }

  /** Other programs fill in forms and leave the pictures as they were. Of a list nobody knows what its picture marks. */
  #isPictureOld(field: FormField): boolean {
    if (field.type === "list") return chosenOf(field).some(Boolean);
    const { shownText } = this.widget;
    if (shownText === undefined || field.value === null || hasUnknownFormat(field)) return false;
    return !haveSameLetters(shownText, this.model.displayValue(field.name) ?? "");
  }

  focus(): void {
    (this.#entry ?? this.element).focus({ preventScroll: true });
  }

  /** Shows the field's value, unless a person is typing it. */
  refresh(): void {
    const field = this.#field;
    const entry = this.#entry;
    this.element.toggleAttribute("data-shown", this.isShown);
    this.element.hidden = field !== null && this.model.isHidden(this.widget);
    if (field?.type === "signature") this.#showSignature();
    if (!field || !entry) return;
    const fault = document.activeElement === entry ? null : this.model.faultOf(field.name);
    this.element.toggleAttribute("data-fault", fault !== null);
    entry.ariaInvalid = String(fault !== null);
    entry.title = fault ?? this.#lock ?? this.widget.tooltip ?? "";
    if (entry instanceof HTMLInputElement && isToggle(field)) entry.checked = field.value === onStateOf(this.widget);
    else if (entry instanceof HTMLSelectElement) {
      showChoice(entry, listOf(field.value));
      this.#fitText(entry, field);
    } else if (document.activeElement !== entry) {
      entry.value = this.model.displayValue(field.name) ?? "";
      this.#fitText(entry, field);
    } else if (!isSameValue(field, field.value, this.model.typedValue(field.name, entry.value))) {
      this.#begin(entry); // an undo changed it
    }
  }

  /** Browsers keep one history for all fields: beyond what was typed here, theirs would change the others. */
  isBeyondTyping(step: "undo" | "redo"): boolean {
    const entry = this.#entry;
    const isText = entry !== null && !(entry instanceof HTMLSelectElement) && !isToggle(this.#field!);
    return isText && (step === "redo" ? !this.#isTakenBack : entry.value === this.#found);
  }

  /** The drawing's own steps were undone or redone since: what the browser could put back comes after them. */
  endTyping(): void {
    this.#isTakenBack = false;
  }

  /** Browsers don't tell of a first choice that they had put there before: it is taken when the field is left. */
  #leave(entry: Entry): void {
    const isMissed =
      entry instanceof HTMLSelectElement &&
      !entry.multiple &&
      entry.selectedIndex >= 0 &&
      entry.value !== listOf(this.#field?.value ?? null)[0];
    if (isMissed && this.isFillable && !this.#lock) this.#take(entry);
    else this.refresh();
    const fault = this.model.faultOf(this.widget.fieldName);
    if (fault && this.isFillable) this.options.onFault?.(fault);
  }

  #showSignature(): void {
    const { element } = this;
    const note = this.options.signatureOf?.(this.widget.fieldName);
    if (!note) {
      delete element.dataset.signature;
      return;
    }
    element.dataset.signature = note.badge;
    element.title = note.text;
    element.ariaLabel = `${this.#name}: ${note.text}`;
  }

  /** The file's pictures of the two states, where it has them. */
  setPictures({ on, off }: WidgetAppearance): void {
    for (const [state, picture] of Object.entries({ on, off })) {
      if (!picture) continue;
      const copy = turnedCopy(picture.canvas, this.widget.rotation);
      copy.className = `qv-field-${state}`;
      this.element.querySelector(`.${copy.className}`)?.remove();
      this.element.append(copy);
      this.element.dataset.hasPictures = "";
    }
  }

  #makeEntry(field: FormField): Entry {
    const entry = this.#entryFor(field);
    const { tooltip, fieldName } = this.widget;
    const isRadio = field.type === "radio";
    entry.setAttribute("aria-label", `${tooltip || fieldName}${isRadio ? `: ${onStateOf(this.widget)}` : ""}`);
    if (isRadio) joinGroup(entry as HTMLInputElement, fieldName);
    entry.title = tooltip ?? "";
    entry.required = hasFlag(field, "required");
    entry.autocomplete = "off";
    const canFill = this.isFillable;
    if (entry instanceof HTMLSelectElement || isToggle(field)) entry.disabled = !canFill;
    else (entry as HTMLInputElement).readOnly = !canFill;
    if (!canFill) entry.tabIndex = -1;
    entry.addEventListener("focus", () => this.#begin(entry));
    entry.addEventListener("blur", () => this.#leave(entry));
    entry.addEventListener("input", (event) => {
      this.#isTakenBack = (event as Partial<InputEvent>).inputType?.startsWith("history") ?? false;
      this.#take(entry);
    });
    return entry;
  }

  #entryFor(field: FormField): Entry {
    switch (field.type) {
      case "dropdown":
        return hasFlag(field, "edit") ? openChoice(field, this.element) : choice(field);
      case "list":
        return choice(field);
      case "checkbox":
      case "radio":
        return toggleEntry(field.type);
      default:
        return textEntry(field);
    }
  }

  /** People type the plain value, without the separators and units that it is shown with. */
  #begin(entry: Entry): void {
    this.element.toggleAttribute("data-shown", this.isShown);
    if (entry instanceof HTMLSelectElement || entry.type === "checkbox" || entry.type === "radio") return;
    const text = this.model.typedText(this.widget.fieldName);
    if (this.isFillable && entry.value !== text) entry.value = text;
    this.#found = entry.value;
    this.#isTakenBack = false;
    this.#fitText(entry, this.#field!);
  }

  /** Each letter is in the form at once: whatever happens next, it isn't lost. */
  #take(entry: Entry): void {
    const { fieldName, id } = this.widget;
    const field = this.#field;
    if (!field) return;
    const lock = this.#lock;
    if (lock) this.options.onFault?.(lock);
    else if (isToggle(field)) this.model.toggle(fieldName, id);
    else if (entry instanceof HTMLSelectElement) {
      const chosen = [...entry.selectedOptions].map(({ value }) => value);
      this.model.setValue(fieldName, entry.multiple ? chosen : (chosen[0] ?? ""));
    } else {
      this.model.typeText(fieldName, entry.value);
      if (field.type !== "dropdown") this.#fitText(entry, field);
    }
    this.refresh();
  }

  /** Across and up for whoever reads what stands in it. */
  get #size(): readonly [width: number, height: number] {
    const { rect, rotation } = this.widget;
    const [width, height] = [rectWidth(rect), rectHeight(rect)].map((side) => side * this.options.userUnit);
    return rotation % 180 === 0 ? [width, height] : [height, width];
  }

  #place(): void {
    const { rect, rotation } = this.widget;
    const { userUnit } = this.options;
    const [width, height] = this.#size;
    const { x, y } = rectCentre(rect);
    const { style } = this.element;
    style.width = `${width}px`;
    style.height = `${height}px`;
    // Page units count upwards, the element's own downwards.
    const angle = degToRad(rotation);
    const [cos, sin] = [Math.cos(angle) / userUnit, Math.sin(angle) / userUnit];
    const left = x - (width * cos + height * sin) / 2;
    const top = y - (width * sin - height * cos) / 2;
    style.transformOrigin = "0 0";
    style.transform = `matrix(${[cos, sin, sin, -cos, left, top].join()})`;
    const face = this.widget.entryFace ?? this.widget.toggleFace;
    if (!face) return;
    const { borderWidth, background, border, text } = face;
    style.setProperty("--field-ground", background ?? "transparent");
    style.setProperty("--field-ink", text ?? "#000000");
    // The renderer gives a width of 0 where the file says nothing, which stands for 1.
    if (border) style.setProperty("--field-border", `${(borderWidth || 1) * userUnit}px solid ${border}`);
  }

  #fitText(entry: Entry, field: FormField): void {
    const { fontSize, alignment, entryFace } = this.widget;
    const [width, height] = this.#size;
    const isLong = entry instanceof HTMLTextAreaElement || field.type === "list";
    const text = entry instanceof HTMLSelectElement ? (entry.selectedOptions[0]?.text ?? "") : entry.value;
    const font = { family: fieldFamilyOf(entryFace?.font ?? ""), size: (fontSize ?? 0) * this.options.userUnit };
    const room = { x1: 0, y1: 0, x2: width - 6, y2: Math.max(height - 4, 1) };
    const size = font.size || (isLong ? USUAL_FIELD_SIZE : lineSize(text, font, room));
    entry.style.font = cssFont({ ...font, size });
    entry.style.lineHeight = isLong ? String(FIELD_LINE_HEIGHT) : "normal";
    entry.style.textAlign = ["left", "center", "right"][alignment];
    if (!field.maxLength || !hasFlag(field, "comb")) return;
    const cell = width / field.maxLength;
    const letter = Math.min(size, cell / CELL_LETTER);
    const gap = cell - letter * CELL_LETTER;
    entry.style.font = `${letter}px monospace`;
    entry.style.letterSpacing = `${gap}px`;
    entry.style.paddingLeft = `${gap / 2}px`;
    entry.style.paddingRight = "0";
  }
}

/** Pictures lie as the page is stored, while the element is turned with its field. */
function turnedCopy(canvas: HTMLCanvasElement, rotation: PageRotation): HTMLCanvasElement {
  const { width, height } = canvas;
  const copy = document.createElement("canvas");
  [copy.width, copy.height] = rotation % 180 === 0 ? [width, height] : [height, width];
  const context = copy.getContext("2d");
  context?.translate(copy.width / 2, copy.height / 2);
  context?.rotate(degToRad(rotation));
  context?.drawImage(canvas, -width / 2, -height / 2);
  return copy;
}

function textEntry(field: FormField): Entry {
  const entry = document.createElement(hasFlag(field, "multiline") ? "textarea" : "input");
  if (field.maxLength) entry.maxLength = field.maxLength;
  if (entry instanceof HTMLInputElement && hasFlag(field, "password")) entry.type = "password";
  entry.spellcheck = !hasFlag(field, "doNotSpellCheck");
  return entry;
}

function toggleEntry(type: "checkbox" | "radio"): HTMLInputElement {
  const entry = document.createElement("input");
  entry.type = type;
  return entry;
}

const STEPS: { readonly [key: string]: number } = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

/**
 * The arrow keys choose among the buttons of the field. Browsers take all buttons without a name for one group, so that they
 * would tick those of other fields, and of one name they show a single one as ticked, where forms may have several.
 */
function joinGroup(entry: HTMLInputElement, fieldName: string): void {
  entry.name = newId();
  entry.dataset.field = fieldName;
  entry.addEventListener("keydown", (event) => {
    const step = STEPS[event.key];
    if (!step || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    const buttons = document.querySelectorAll<HTMLInputElement>(".qv-field input[type='radio']:enabled");
    const group = [...buttons].filter(({ dataset }) => dataset.field === fieldName);
    const next = group.at((group.indexOf(entry) + step) % group.length)!;
    if (next === entry) return;
    next.focus();
    next.click();
  });
}

function choice(field: FormField): HTMLSelectElement {
  const entry = document.createElement("select");
  entry.multiple = field.type === "list" && hasFlag(field, "multiSelect");
  if (field.type === "list") entry.size = Math.max(2, field.options.length);
  entry.append(...field.options.map(({ display, value }) => new Option(display, value)));
  return entry;
}

function showChoice(entry: HTMLSelectElement, chosen: readonly string[]): void {
  const [value] = chosen;
  const isListed = [...entry.options].some((option) => option.value === value);
  if (value && !isListed && entry.size === 0 && !entry.multiple) {
    const other = new Option(value, value);
    other.hidden = true; // it is shown, but can't be chosen again
    entry.append(other);
  }
  const options = [...entry.options];
  // To take a choice away from a list of one would choose its first.
  if (!entry.multiple) entry.selectedIndex = options.findIndex(({ value }) => chosen.includes(value));
  else for (const option of options) option.selected = chosen.includes(option.value);
}

/** A choice that takes other texts, too. */
function openChoice(field: FormField, parent: HTMLElement): HTMLInputElement {
  const entry = document.createElement("input");
  const list = document.createElement("datalist");
  list.id = `qv-options-${newId()}`;
  list.append(...field.options.map(({ display }) => new Option(display, display)));
  entry.setAttribute("list", list.id);
  parent.append(list);
  return entry;
}
