import { appStore } from "@app/state/app-store/appStore";
import { drawingPlace } from "@app/widgets/view-aids/drawingPlace";
import { oncePerFrame } from "@app/widgets/view-aids/frameUpdates";

/** Tells assistive technology which drawing has the focus, and which page is which. Gives the function that ends it. */
export function installPageGroupLabels(): () => void {
  const updates = oncePerFrame(labelPages);
  const changes = new MutationObserver(updates.ask);
  changes.observe(document.body, { childList: true, subtree: true, attributeFilter: ["data-page"] });
  const offStore = appStore.subscribe(updates.ask);
  updates.ask();
  return () => {
    updates.stop();
    changes.disconnect();
    offStore();
  };
}

function labelPages(): void {
  const { name, pages } = appStore.get().doc;
  if (pages.length === 0) return;
  const input = drawingPlace()?.input;
  if (input?.closest(".viewport")) labelGroup(input, name);
  for (const page of document.querySelectorAll<HTMLElement>(".viewport .page[data-page]")) {
    const index = Number.parseInt(page.dataset.page!, 10);
    if (!Number.isNaN(index)) labelGroup(page, `Page ${index + 1} of ${pages.length}`);
    for (const picture of page.querySelectorAll("canvas:not([aria-hidden])")) picture.ariaHidden = "true"; // of no name
  }
}

function labelGroup(element: HTMLElement, label: string): void {
  if (element.getAttribute("role") !== "group") element.setAttribute("role", "group");
  if (element.ariaLabel !== label) element.ariaLabel = label;
}
