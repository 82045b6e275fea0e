import type { RendererPage } from "@quorvel/viewer/document/renderer/rendererLibrary";

/** What the renderer takes for a wish, not for a failure. */
class AbortException extends Error {
  override readonly name = "AbortException";
}

/** A page with so many pieces of text is no scan, whatever they say. */
const MOST_ITEMS = 20_000;

/** True as well for a page whose text can't be read. */
export async function pageHasText(
  page: Pick<RendererPage, "streamTextContent">,
  budget = MOST_ITEMS,
): Promise<boolean> {
  const reader = page.streamTextContent().getReader();
  try {
    for (let read = 0; ; ) {
      const { value, done } = await reader.read();
      if (done) return false;
      read += value.items.length;
      if (read >= budget || value.items.some((item) => "str" in item && item.str.trim() !== "")) return true;
    }
  } catch {
    return true;
  } finally {
    reader.cancel(new AbortException("enough is known of the page's text")).catch(() => {}); // it may have ended
  }
}
