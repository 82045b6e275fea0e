import { moveFocus } from "@app/widgets/arrowKeys";
import type { KeyboardEvent, MouseEvent } from "react";

/** In a table the arrow keys up and down go to the same control of the next row. */
export function moveInColumn(event: KeyboardEvent<HTMLTableElement>): void {
  const control = event.target as HTMLElement;
  const cell = control.closest("td");
  if (!cell || control.closest("[popover]") || (event.key !== "ArrowUp" && event.key !== "ArrowDown")) return;
  const cells = event.currentTarget.querySelectorAll(`tbody > tr > td:nth-child(${cell.cellIndex + 1})`);
  const controls = [...cells].flatMap((one) => one.querySelector<HTMLElement>("button:not(:disabled), input") ?? []);
  moveFocus(event, controls, "down");
}

/** The listeners of a button that opens something, whether people click it once or twice. */
export function opensOnClick(open: () => void) {
  return { onClick: ({ detail }: MouseEvent) => void (detail < 2 && open()) };
}

/** The same for the rest of its row, which takes a double click. */
export function opensOnDoubleClick(open: () => void) {
  const isPlain = (target: EventTarget) => target instanceof Element && !target.closest("button, input, [popover]");
  return { onDoubleClick: ({ target }: MouseEvent) => void (isPlain(target) && open()) };
}
