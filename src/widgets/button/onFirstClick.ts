import type { MouseEvent } from "react";

/**
 * For buttons that open something, and for those where something else stands under the pointer after a click: the second
 * half of a double click does nothing.
 */
export function onFirstClick(run: () => unknown) {
  return ({ detail }: MouseEvent) => void (detail < 2 && run());
}
