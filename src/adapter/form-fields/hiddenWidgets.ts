import { Store } from "@app/state/store";
import {
  hiddenByLayers,
  type LayerLookup,
  type OptionalContentMembership,
} from "@quorvel/annotations/pdf/optional-content/membership";

const NONE: ReadonlySet<string> = new Set();

/** The form widgets that switched-off layers hide, by id. */
const hiddenWidgets = new Store<{ readonly ids: ReadonlySet<string> }>({ ids: NONE });

/** Without a map or the state of the layers nothing is hidden. */
export function setHiddenWidgets(
  memberships: ReadonlyMap<string, OptionalContentMembership> | null,
  isVisible: LayerLookup | null,
): void {
  const ids = memberships && isVisible ? hiddenByLayers(memberships, isVisible) : NONE;
  const before = hiddenWidgetIds();
  if (ids.size !== before.size || [...ids].some((id) => !before.has(id))) hiddenWidgets.set({ ids });
}

export function hiddenWidgetIds(): ReadonlySet<string> {
  return hiddenWidgets.get().ids;
}

/** Told only when other widgets are hidden than before. The answer ends that. */
export const onHiddenWidgetsChange = hiddenWidgets.subscribe;

/** Takes hidden widgets off the sheet for as long as the window works. The answer ends that. */
export function hideWidgetsOnSheet(): () => void {
  const sheet = new CSSStyleSheet();
  const follow = () => sheet.replaceSync(hiddenWidgetsCss(hiddenWidgetIds()));
  follow();
  document.adoptedStyleSheets.push(sheet);
  const stop = onHiddenWidgetsChange(follow);
  return () => {
    stop();
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter((other) => other !== sheet);
  };
}

/** The style rule that takes widgets and the pictures of their appearance out of the forms layer. */
export function hiddenWidgetsCss(ids: Iterable<string>): string {
  const selectors = [...ids]
    .map(withoutPunctuation)
    .filter((id) => id !== "")
    .flatMap((id) => ["data-widget-id", "data-art-for"].map((name) => `.qv-forms-layer [${name}="${id}"]`));
  return selectors.length > 0 ? `${selectors.join(",\n")} { display: none !important; }` : "";
}

function withoutPunctuation(id: string): string {
  return id.replace(/[^\w-]/g, "");
}
