/** When a release never comes, as after a press that left the window. */
const LONGEST_WAIT_MS = 1500;

let isPressed = false;

/** Follows whether the pointer is pressed. Gives the function that ends it. */
export function followPresses(): () => void {
  const press = () => {
    isPressed = true;
  };
  const release = () => {
    isPressed = false;
  };
  window.addEventListener("pointerdown", press, true);
  window.addEventListener("pointerup", release, true);
  window.addEventListener("pointercancel", release, true);
  return () => {
    release();
    window.removeEventListener("pointerdown", press, true);
    window.removeEventListener("pointerup", release, true);
    window.removeEventListener("pointercancel", release, true);
  };
}

/** Runs it once whatever is under way has ended: the press of the pointer, or else the command that runs now. */
export function afterPress(run: () => void): void {
  if (!isPressed) {
    queueMicrotask(run);
    return;
  }
  const end = () => {
    clearTimeout(timer);
    window.removeEventListener("pointerup", end, true);
    // The tools hear of the release after this.
    setTimeout(run);
  };
  const timer = setTimeout(end, LONGEST_WAIT_MS);
  window.addEventListener("pointerup", end, true);
}
