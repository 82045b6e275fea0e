import "./accessibility.css";
import { focusDrawing, isLayerOpen, isOnBar } from "@app/widgets/view-aids/drawingPlace";

/** Goes to the button of the passing message, which stays while that has the focus. */
export const MESSAGE_KEY = "Shift+F6";

let isInstalled = false;

/** Ways for the keyboard: to the drawing by a link before everything else, F6 or Escape from a bar, to messages and back. */
export function installSkipLink(): void {
  if (isInstalled) return;
  isInstalled = true;
  document.body.prepend(skipLink());
  let wasLayerOpen = false;
  const noteLayers = () => {
    wasLayerOpen = isLayerOpen(); // others close them on the same key
  };
  window.addEventListener("keydown", noteLayers, true);
  window.addEventListener("keydown", (event) => {
    const { key, ctrlKey, altKey, metaKey, shiftKey } = event;
    const answer = shiftKey ? document.querySelector<HTMLElement>(".toast button") : null;
    if (key === "F6" && answer) {
      answer.focus();
      event.preventDefault();
    } else if (key === "F6" && !(ctrlKey || altKey || metaKey)) {
      if (focusDrawing()) event.preventDefault();
    } else if (key === "Escape" && !wasLayerOpen && isOnBar(event.target)) {
      // Once all others had their turn with the key. The next key may come sooner, and move the focus.
      setTimeout(() => {
        const isStillThere = document.activeElement === event.target;
        if (isStillThere && !event.defaultPrevented && !isLayerOpen()) focusDrawing();
      });
    }
  });
}

function skipLink(): HTMLAnchorElement {
  const link = document.createElement("a");
  link.href = "#drawing";
  link.className = "skip-link";
  link.textContent = "Skip to the drawing";
  link.addEventListener("click", (event) => {
    event.preventDefault();
    focusDrawing();
  });
  return link;
}
