import { appStore } from "@app/state/app-store/appStore";
import { oncePerFrame } from "@app/widgets/view-aids/frameUpdates";

/** Tells assistive technology which page is which. Gives the function that ends it. */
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
  const { length } = appStore.get().doc.pages;
  if (length === 0) return;
  for (const page of document.querySelectorAll<HTMLElement>(".viewport .page[data-page]")) {
    const index = Number.parseInt(page.dataset.page!, 10);
    if (Number.isNaN(index)) continue;
    const label = `Page ${index + 1} of ${length}`;
    if (page.getAttribute("role") !== "group") page.setAttribute("role", "group");
    if (page.ariaLabel !== label) page.ariaLabel = label;
  }
}
