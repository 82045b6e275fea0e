/*
 * Lists the articles of the front drawing in a dialog that reads them once when it mounts. One
 * state value carries the reading through its phases to the list, and the markup follows from it.
 * Picking an article or starting a new one closes the dialog first and then hands over to the
 * viewer hook or to articleBuilder.
 */
import "./articles.css";
import { articleBuilder } from "@app/commands/pages/articles/articleBuilder";
import { articlesInFront } from "@app/commands/pages/articles/articles";
import { countText } from "@app/model/wording";
import { type Article, viewHooks } from "@app/state/engine-access/hooks/interfaceHooks";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Empty, Notice } from "@app/widgets/notices";
import { useEffect, useRef, useState } from "react";

const close = () => viewerStore.set({ dialog: null });

/** The articles of the drawing, to be read or added to. */
export function ArticleList() {
  // Either the list itself or a word for the phase, so a check for a string is enough to know
  // whether there is a list.
  const [articles, setArticles] = useState<readonly Article[] | "reading" | "failed">("reading");
  const first = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    // The reading cannot be called off here, so an answer that comes after unmounting is dropped
    // by this flag.
    let isClosed = false;
    articlesInFront().then(
      (read) => isClosed || setArticles(read),
      () => isClosed || setArticles("failed"),
    );
    return () => {
      isClosed = true;
    };
  }, []);
  const isRead = typeof articles !== "string";
  // The buttons exist only after the render that brings the list, so focus waits for isRead to
  // turn true. An empty list has no first button, and nothing is focused.
  useEffect(() => {
    if (isRead) first.current?.focus();
  }, [isRead]);

  const read = (article: Article) => {
    close();
    viewHooks.startArticleReading?.(article);
  };
  const add = () => {
    close();
    articleBuilder.start();
  };
  return (
    <DialogShell
      title="Articles"
      onClose={close}
      isReading={articles === "reading"}
      footer={
        <>
          <span className="fill" />
          <Button onClick={add}>New article...</Button>
        </>
      }
    >
      {articles === "reading" && <Empty text="Reading the articles..." />}
      {articles === "failed" && <Notice tone="error" text="The articles could not be read." />}
      {isRead && articles.length === 0 && <Empty text="This drawing has no articles." />}
      {isRead && articles.length > 0 && (
        <ul className="article-list">
          {articles.map((article, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the list stays as it was read
            <li key={place}>
              <button type="button" ref={place === 0 ? first : undefined} onClick={() => read(article)}>
                <span className="cut fill" title={article.title}>
                  {article.title}
                </span>
                <span className="quiet">{countText(article.beads.length, "part")}</span>
              </button>
            </li>
          ))}
        </ul>
      )}
    </DialogShell>
  );
}
