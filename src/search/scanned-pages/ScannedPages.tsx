/*
 * Offers OCR for pages without text, shows how far it has come and lists where the typed text
 * stands in what was read. The reading goes on outside the component and reports through
 * scannedPagesStore, so the section can be unmounted and shown again during a run. The version in
 * that store tells the list that the texts have changed. The list follows the typed text itself
 * and needs no Enter.
 */
import "./scannedPages.css";
import { findPagesWithoutText, knownPagesWithoutText, noTextSentence } from "@app/commands/ocr/ocrPages";
import { ocrStore } from "@app/commands/ocr/ocrStore";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { frontDrawing } from "@app/state/drawing/front";
import { goTo } from "@app/state/engine-access/engineCommands";
import { useStore } from "@app/state/useStore";
import { Button } from "@app/widgets/button/Button";
import { Notice } from "@app/widgets/notices";
import { useEffect, useMemo, useState } from "react";
import type { OcrQueueProgress } from "./pageQueue";
import { ocrScannedPages, scannedPagesStore, scannedTexts, stopScannedPages } from "./readScannedPages";
import type { ScannedHit } from "./scannedText";

interface ScannedPagesProps {
  /** What stands in the search field, also when the person hasn't pressed Enter. */
  readonly typed: string;
  /**
   * Called before the reading starts, so that the caller can search the same text in the drawing.
   */
  readonly onStart: () => void;
}

/** Offers to read the pages that have no text, and lists where the typed text stands on them. */
export function ScannedPages({ typed, onStart }: ScannedPagesProps) {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const pageCount = useAppStore(({ doc }) => doc.pages.length);
  const progress = useStore(scannedPagesStore, (state) => state.progress);
  const error = useStore(scannedPagesStore, (state) => state.error);
  // Null while the pages without text aren't known. The selector ignores the state it is given;
  // the subscription to ocrStore is what has it asked again.
  const noText = useStore(ocrStore, () => (isReady ? knownPagesWithoutText() : null));
  // The page count for which the lookup has finished. If a drawing grows from 5 pages to 6, the
  // offer hides until the lookup for 6 is through.
  const [lookedThrough, setLookedThrough] = useState(0);
  useEffect(() => {
    if (isReady) void findPagesWithoutText().then(() => setLookedThrough(pageCount));
  }, [isReady, pageCount]);
  // Once there is a progress the section stays, even if no page lacks text any more. Before that,
  // it waits for the lookup and needs pages to read, or an unknown list.
  if (!isReady || (!progress && (lookedThrough !== pageCount || noText?.length === 0))) return null;
  const isRunning = progress?.running === true;
  return (
    <section className="scanned-pages" aria-label="Scanned pages">
      {!progress && noText && (
        <p className="quiet">
          {noTextSentence(noText.length)} OCR reads them in the background and the results arrive as pages finish.
        </p>
      )}
      {isRunning ? (
        <Button onClick={stopScannedPages}>Stop OCR</Button>
      ) : (
        <Button
          onClick={() => {
            onStart();
            void ocrScannedPages();
          }}
        >
          {progress ? "Search scanned pages again" : "Search scanned pages with OCR"}
        </Button>
      )}
      {progress && (
        <p className="quiet" role="status">
          {ocrProgressText(progress)}
        </p>
      )}
      {error && <Notice tone="error" text={error} />}
      {progress && <ScannedHits query={typed} isRunning={isRunning} />}
    </section>
  );
}

/**
 * Failed pages count as worked through: 3 done and 1 failed of 5 is "stopped at 3 of 5 pages", 4
 * done and 1 failed is "finished: 4 of 5 pages (1 could not be read)".
 */
export function ocrProgressText({ done, total, failed, running }: OcrQueueProgress): string {
  const pages = `${done} of ${total} pages`;
  if (running) return `OCR ${pages}`;
  if (done + failed < total) return `OCR stopped at ${pages}`;
  return `OCR finished: ${pages}${failed > 0 ? ` (${failed} could not be read)` : ""}`;
}

function ScannedHits({ query, isRunning }: { readonly query: string; readonly isRunning: boolean }) {
  // Taken out one by one as dependencies of the memo below. The search object as a whole also
  // changes with hits and progress, which would repeat the lookup for nothing.
  const { caseSensitive, wholeWord, wildcard, tag } = useAppStore(({ search }) => search);
  const version = useStore(scannedPagesStore, (state) => state.version);
  const pages = useAppStore(({ doc }) => doc.pages);
  // Compared by identity, so the mark lasts as long as this very object is in the list.
  const [chosen, setChosen] = useState<ScannedHit | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other texts and other pages make other hits
  const hits = useMemo(() => {
    if (query.trim() === "") return [];
    const { search } = appStore.get();
    // Asks just for the pages of the front drawing; without one the list of ids is empty.
    return scannedTexts.search(query, search, frontDrawing()?.pageIds ?? []);
  }, [query, caseSensitive, wholeWord, wildcard, tag, version, pages]);
  // This return has to stay below the hooks, which React needs in the same order at each render.
  if (query.trim() === "") return null;
  if (hits.length === 0)
    return <p className="quiet">None {isRunning ? "yet in the pages read" : "in scanned pages"}</p>;
  return (
    <>
      <p className="quiet">{hits.length} in scanned pages</p>
      <ul aria-label="Results in scanned pages">
        {hits.map((hit, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: hits have nothing but their places
          <li key={index}>
            <button
              type="button"
              className="list-row"
              aria-current={hit === chosen}
              onClick={() => {
                // Local to this list: the current hit of the text search in the store isn't
                // touched.
                setChosen(hit);
                goTo(hit.page);
              }}
            >
              <span className="quiet">Page {hit.page}</span>
              <Snippet {...hit.context} />
            </button>
          </li>
        ))}
      </ul>
    </>
  );
}

function Snippet({ before, match, after, clippedStart, clippedEnd }: ScannedHit["context"]) {
  return (
    <span className="cut" title={before + match + after}>
      {clippedStart && "…"}
      {before}
      <mark>{match}</mark>
      {after}
      {clippedEnd && "…"}
    </span>
  );
}
