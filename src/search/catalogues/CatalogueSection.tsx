/*
 * Draws the panel for finding words in the added files: the form, the notices, the files that were
 * passed over and the pages found. It keeps no state of its own. What it shows comes from
 * `catalogueSearchStore`, and what the user does goes back there through the functions of
 * `catalogueSearch`, so the panel can be closed and opened without loss.
 */
import { useStore } from "@app/state/useStore";
import { Empty, Notice } from "@app/widgets/notices";
import { FilesForm } from "../added-files/FilesForm";
import { SkippedFiles } from "../added-files/SkippedFiles";
import { CATALOG_LIMITS, type CataloguePage } from "./catalogue";
import {
  addCatalogueFiles,
  catalogueSearchStore,
  chooseCatalogueHit,
  clearCatalogueFiles,
  findInCatalogue,
  stopCatalogue,
} from "./catalogueSearch";

/** Finds words in all files of a folder. */
export function CatalogueSection() {
  const { query, files, busy, found, message, error, selected } = useStore(catalogueSearchStore, (state) => state);
  // Undefined until a search has ended, and 0 when it found nothing; "No results" depends on that
  // difference. `searchCatalogue` stops at `CATALOG_LIMITS.hits`, so the sum can reach that limit
  // but not pass it.
  const pageCount = found?.hits.reduce((sum, { pages }) => sum + pages.length, 0);
  return (
    <>
      <FilesForm
        label="Catalog words"
        placeholder="Words or a phrase"
        maxLength={CATALOG_LIMITS.query}
        query={query}
        fileCount={files.length}
        busy={busy}
        message={message}
        onQuery={(typed) => catalogueSearchStore.set({ query: typed })}
        onFind={() => void findInCatalogue()}
        onCancel={stopCatalogue}
        onAdd={addCatalogueFiles}
        onClear={clearCatalogueFiles}
      />
      {error && <Notice tone="error" text={error} />}
      {pageCount === CATALOG_LIMITS.hits && (
        <Notice tone="warn" text={`Only the first ${pageCount} pages are listed.`} />
      )}
      {found && <SkippedFiles skipped={found.skipped} />}
      {found && <SkippedFiles title="Files with pages that need OCR" skipped={found.wordless} />}
      <div className="body found-in-files">
        {pageCount === 0 && <Empty text="No results" />}
        {found && pageCount !== 0 && (
          <ul aria-label="Catalog results">
            {found.hits.map(({ name, pages }) => (
              <li key={name}>
                <p className="name">{name}</p>
                {pages.map((hit) => (
                  <PageButton
                    key={hit.page}
                    hit={hit}
                    isCurrent={selected?.name === name && selected.page === hit.page}
                    onChoose={() => chooseCatalogueHit(name, hit.page)}
                  />
                ))}
              </li>
            ))}
          </ul>
        )}
      </div>
    </>
  );
}

interface PageButtonProps {
  readonly hit: CataloguePage;
  /**
   * Decided by file name and page together, since other files have a page of the same number.
   */
  readonly isCurrent: boolean;
  /**
   * Takes no arguments: the caller binds the file name, which the hit doesn't carry.
   */
  readonly onChoose: () => void;
}

/**
 * `before` and `after` bring their own blanks, so the three parts are joined without any: "floor
 * ", "plan", " fire door". They come from the normalised words, so "Café" on the page reads "cafe"
 * here.
 */
function PageButton({ hit: { page, before, match, after }, isCurrent, onChoose }: PageButtonProps) {
  return (
    <button
      type="button"
      className="list-row"
      aria-current={isCurrent}
      title={before + match + after}
      onClick={onChoose}
    >
      <span className="quiet">Page {page}</span>
      <span className="snippet">
        {before}
        <mark>{match}</mark>
        {after}
      </span>
    </button>
  );
}
