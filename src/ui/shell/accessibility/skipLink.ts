import "./accessibility.css";
import { focusDrawing, isLayerOpen, isOnBar } from "@app/widgets/view-aids/drawingPlace";

/** Goes to the button of the passing message, which stays while that has the focus, or to the question for the name. */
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
    const answer = shiftKey ? answerPlace() : null;
    if (key === "F6" && answer) {
      answer.focus();
      event.preventDefault();
    } else if (key === "F6" && !(ctrlKey || altKey || metaKey)) {
      if (goOnInHome() || focusDrawing()) event.preventDefault();
    } else if (key === "Escape" && !wasLayerOpen && isOnBar(event.target)) {
      // Once all others had their turn with the key. The next key may come sooner, and move the focus.
      setTimeout(() => {
        const isStillThere = document.activeElement === event.target;
        if (isStillThere && !event.defaultPrevented && !isLayerOpen()) focusDrawing();
      });
    }
  });
}

/** The home area lies over the drawing: the key leads from its sections to what the chosen one shows, and back. */
function goOnInHome(): boolean {
  const home = document.querySelector("main.hub");
  const isInScreen = home?.querySelector(".screen")?.contains(document.activeElement);
  const place = home?.querySelector<HTMLElement>(isInScreen ? "nav [aria-current='page']" : ".screen h1");
  if (!place || isLayerOpen()) return false;
  if (place.matches("h1")) place.tabIndex = -1;
  place.focus();
  return true;
}

function answerPlace(): HTMLElement | null {
  return (
    document.querySelector<HTMLElement>(".toast button") ?? document.querySelector<HTMLElement>(".name-prompt input")
  );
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
