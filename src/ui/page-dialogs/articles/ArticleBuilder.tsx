/*
 * Shows a floating card on which an article is composed from parts of pages. The draft, with its
 * drawing, title and parts, lives in the articleBuilder store, so it does not depend on the card
 * staying mounted. ArticleBuilder decides whether the card may show and turns page ids into
 * current page numbers. BuilderCard changes the draft through the store, then starts
 * createArticle, which gets no arguments from here.
 */
import { articleBuilder, MAX_TITLE_CHARS } from "@app/commands/pages/articles/articleBuilder";
import { createArticle } from "@app/commands/pages/articles/articles";
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { frontDrawing } from "@app/state/drawing/front";
import { viewHooks } from "@app/state/engine-access/hooks/interfaceHooks";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { useStore } from "@app/state/useStore";
import { Button } from "@app/widgets/button/Button";
import { Field } from "@app/widgets/field/Field";
import { useState } from "react";

/**
 * Puts an article together while the drawing stays in reach: each part is what the window shows. It waits while another
 * drawing is in front.
 */
export function ArticleBuilder() {
  const { drawingId, title, parts } = useStore(articleBuilder, (state) => state);
  const hasDrawing = useAppStore(({ doc }) => doc.phase === "ready");
  usePagePanelStore((state) => state.version); // a page edit can move the parts
  const drawing = hasDrawing ? frontDrawing() : null;
  // Nothing here clears the draft when the card hides, so the card can come back with the stored
  // title and parts.
  if (!drawing || drawing.id !== drawingId) return null;
  // Parts hold page ids, so their numbers are worked out anew on each render: index 4 becomes page
  // 5. For a deleted page indexOf gives -1, hence 0, which partsText words as gone.
  return <BuilderCard title={title} pages={parts.map(({ pageId }) => drawing.pageIds.indexOf(pageId) + 1)} />;
}

function BuilderCard({ title, pages }: { readonly title: string; readonly pages: readonly number[] }) {
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const [hasNothing, setHasNothing] = useState(false);
  const add = () => {
    const shown = viewHooks.visiblePageArea?.();
    // An unset hook and a view without a page both leave this empty and bring up the hint; the
    // next part that is added takes it away.
    setHasNothing(!shown);
    if (shown) articleBuilder.addPart(shown.page, shown.area);
  };
  return (
    <section className="pop box-bar" role="dialog" aria-label="New article">
      <h2>New article</h2>
      <Field label="Article title">
        <input
          className="input"
          // biome-ignore lint/a11y/noAutofocus: the person has just asked for it
          autoFocus
          maxLength={MAX_TITLE_CHARS}
          value={title}
          onChange={({ target }) => articleBuilder.setTitle(target.value)}
        />
      </Field>
      <Button onClick={add}>Add the part on screen</Button>
      {hasNothing && <p className="quiet">Nothing to add here: move the view onto a page.</p>}
      <p role="status">{partsText(pages)}</p>
      <Button disabled={pages.length === 0} onClick={articleBuilder.removeLastPart}>
        Remove last part
      </Button>
      <div className="line">
        <span className="fill" />
        <Button onClick={articleBuilder.cancel}>Cancel</Button>
        <Button
          kind="primary"
          busy={isBusy}
          disabled={title.trim() === "" || pages.length === 0}
          onClick={() => void createArticle()}
        >
          Create article
        </Button>
      </div>
    </section>
  );
}

/**
 * Numbers count from 1 and 0 stands for a missing page: [3, 0] is listed as "page 3, a page that
 * is gone".
 */
function partsText(pages: readonly number[]): string {
  if (pages.length === 0) return "No parts yet";
  return `${countText(pages.length, "part")}: ${pages.map((page) => (page > 0 ? `page ${page}` : "a page that is gone")).join(", ")}`;
}
