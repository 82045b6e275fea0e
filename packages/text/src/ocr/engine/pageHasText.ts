import type { RendererPage } from "@quorvel/viewer/document/renderer/rendererLibrary";
import { TextBesideStamps } from "@quorvel/viewer/document/text-runs/stampText";

/** What the renderer takes for a wish, not for a failure. */
class AbortException extends Error {
  override readonly name = "AbortException";
}

/** A page with so many pieces of text is no scan, whatever they say. */
const MOST_ITEMS = 20_000;

/** True as well for a page whose text can't be read. A scan that was stamped or numbered here still has none of its own. */
export async function pageHasText(
  page: Pick<RendererPage, "streamTextContent">,
  budget = MOST_ITEMS,
): Promise<boolean> {
  const reader = page.streamTextContent({ includeMarkedContent: true }).getReader();
  const besideStamps = new TextBesideStamps();
  try {
    for (let read = 0; ; ) {
      const { value, done } = await reader.read();
      if (done) return false;
      const texts = besideStamps.of(value.items);
      read += texts.length;
      if (read >= budget || texts.some(({ str }) => str.trim() !== "")) return true;
    }
  } catch {
    return true;
  } finally {
    reader.cancel(new AbortException("enough is known of the page's text")).catch(() => {}); // it may have ended
  }
}
