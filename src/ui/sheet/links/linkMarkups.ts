import { LINK_OF_ATTRIBUTE } from "@app/adapter/markups/attachedLinks";
import { type LinkPlace, linkElement, makeLinkMarkup } from "@app/commands/markup-and-view/linkMarkup";
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { LinkDialogState } from "@app/state/viewer-store/viewerState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { rectUnionAll } from "@quorvel/core/geometry/rect";
import { attributeOf } from "@quorvel/core/guardedXml";
import type { LinkTarget } from "@quorvel/core/links/linkRecord";
import { findWebAddress, mergeLineBoxes } from "@quorvel/viewer/navigation/textLinks";
import { markupHandles, selectedText } from "../menu-actions/selectedText";
import { clearTextSelection } from "../pointer-input/textSelection";
import { pageTargetText } from "../popups/parsePageTarget";
import { findLinkById } from "./frontLinks";

/** The links that people add, change and remove. */

/** Made for a markup, it goes where that one goes. */
function putLink(place: LinkPlace, target: LinkTarget, of?: Annotation): string | null {
  const markup = markupHandles();
  if (!markup) return null;
  const link = makeLinkMarkup(place, target, of ? [[LINK_OF_ATTRIBUTE, of.id]] : []);
  const [added] = markup.store.add(link, { source: "create" });
  markup.history.flush();
  return added!.id;
}

/** Links the selected text, or the first selected markup; false when there is none. */
export function addLinkFromSelection(target: LinkTarget, mode: "text" | "markup"): boolean {
  if (mode === "markup") {
    const [first] = markupHandles()?.selection.annotations ?? [];
    return first !== undefined && putLink({ page: first.page, rect: first.rect }, target, first) !== null;
  }
  const selected = selectedText();
  const lines = mergeLineBoxes(selected?.quads ?? []);
  if (!selected || lines.length === 0) return false;
  const quads = lines.length > 1 ? lines.map(quadFromRect) : undefined;
  const id = putLink({ page: selected.page, rect: rectUnionAll(lines), ...(quads && { quads }) }, target);
  if (id !== null) clearTextSelection();
  return id !== null;
}

/** Links the place that these markups take up on the page of the first one. Gives the link's id, or null. */
export function addLinkOver(ids: readonly string[], target: LinkTarget): string | null {
  const store = markupHandles()?.store;
  const markups = ids.flatMap((id) => store?.get(id) ?? []).filter(({ replyType }) => replyType !== "reply");
  const [first] = markups;
  if (!first) return null;
  const rects = markups.filter(({ page }) => page === first.page).map(({ rect }): Rect => rect);
  return putLink({ page: first.page, rect: rectUnionAll(rects) }, target, first);
}

/** Leads a link elsewhere. It stays the same markup, with its replies. */
export function setLinkTarget(linkId: string, target: LinkTarget): void {
  const markup = markupHandles();
  const link = findLinkById(linkId);
  const before = markup?.store.get(linkId);
  if (!markup || !link || before?.type !== "unknown") return;
  const of = attributeOf(before.element, LINK_OF_ATTRIBUTE);
  const element = linkElement({ ...link, target }, before.author ?? "", of ? [[LINK_OF_ATTRIBUTE, of]] : []);
  markup.store.update(linkId, { element });
  markup.history.flush();
}

export function removeLink(id: string): void {
  const markup = markupHandles();
  if (markup?.store.has(id)) {
    markup.store.remove(id);
    markup.history.flush();
  }
  viewerStore.set({ linkHover: null });
}

/** Asks where the selected text or markup is to lead. With nothing selected it says what to do first. */
export function addLink(): void {
  const { selection, tool } = appStore.get();
  // A group counts as one markup.
  const markups = callEngine("Adding a link", (adapter) => new Set(selection.map((id) => adapter.groupRootId(id))));
  if (viewerStore.get().textSelection) openLinkDialog("text");
  else if (markups?.size === 1) openLinkDialog("markup");
  else {
    if (tool !== "select") chooseTool("select");
    showToast("Select some text or one markup, then add the link.");
  }
}

/** The link that the first selected markup has already. */
function linkOfSelected(): string | null {
  const markup = markupHandles();
  const of = markup?.selection.annotations[0]?.id;
  const isLink = (link: Annotation) =>
    link.type === "unknown" && of !== undefined && attributeOf(link.element, LINK_OF_ATTRIBUTE) === of;
  return markup?.store.all().find(isLink)?.id ?? null;
}

/** Opens the dialog with what is known of the link to edit, or with an address that the selected text holds. */
export function openLinkDialog(asked: LinkDialogState["mode"], id: string | null = null): void {
  const linkId = asked === "markup" ? linkOfSelected() : id;
  const mode = linkId === null ? asked : "edit"; // a second link would lie under the first
  const target = linkId === null ? null : (findLinkById(linkId)?.target ?? null);
  const labels = appStore.get().doc.pages.map(({ label }) => label);
  const text = mode === "text" ? (viewerStore.get().textSelection?.text ?? "") : "";
  const linkDialog: LinkDialogState = {
    mode,
    linkId,
    tab: target?.kind === "page" ? "page" : "url",
    uri: target?.kind === "uri" ? target.uri : findWebAddress(text),
    page: target?.kind === "page" ? pageTargetText(target.page, labels) : "",
  };
  viewerStore.set({ linkDialog, menu: null, linkHover: null });
}
