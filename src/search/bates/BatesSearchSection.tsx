/*
 * Draws the Bates search from a single store and holds no state of its own. The form writes the
 * typed query to that store and calls the functions of batesSearch to start, stop, fill or clear;
 * what they write comes back as the busy text, the notices, the skipped files and the results. A
 * click on a result hands back its place in the list, and opening it is left to batesSearch.
 */
import { countText } from "@app/model/wording";
import { useStore } from "@app/state/useStore";
import { Notice } from "@app/widgets/notices";
import { FilesForm } from "../added-files/FilesForm";
import { SkippedFiles } from "../added-files/SkippedFiles";
import { BATES_LIMITS } from "./batesNumbers";
import {
  addBatesFiles,
  batesSearchStore,
  chooseBatesHit,
  clearBatesFiles,
  findBatesNumbers,
  stopBatesSearch,
} from "./batesSearch";
import { type BatesSearchResult, OTHER_NUMBERS } from "./searchBatesNumbers";

/** Finds Bates numbers in the open drawing and in the files that the person adds. */
export function BatesSearchSection() {
  const { query, files, busy, found, error, selected } = useStore(batesSearchStore, (state) => state);
  // Only files skipped for their names can be brought back by a search that ignores names, so they
  // are counted apart from the other skipped ones. Without a result the count is 0, and the offer
  // to search all files stays away.
  const leftOut = found?.skipped.filter(({ why }) => why === OTHER_NUMBERS).length ?? 0;
  // The place given to chooseBatesHit is looked up in found.results, so the rows have to stay in
  // that order, with none filtered out. A hit in the open drawing has a file number below 0 and no
  // entry in found.files, hence the name as its title.
  return (
    <>
      <FilesForm
        label="Bates number"
        placeholder="ABC000012 or ABC000012-20"
        maxLength={BATES_LIMITS.query}
        query={query}
        fileCount={files.length}
        busy={busy}
        message={found && summaryOf(found)}
        onQuery={(typed) => batesSearchStore.set({ query: typed })}
        onFind={() => void findBatesNumbers()}
        onCancel={stopBatesSearch}
        onAdd={addBatesFiles}
        onClear={clearBatesFiles}
      />
      {error && <Notice tone="error" text={error} />}
      {found?.stopped && <Notice tone="warn" text={found.stopped} />}
      {leftOut > 0 && (
        <Notice
          tone="info"
          text={`${countText(leftOut, "file")} left out: the names tell of other numbers.`}
          action={{ label: "Search all files", run: () => void findBatesNumbers(true) }}
        />
      )}
      {found && <SkippedFiles skipped={found.skipped} />}
      <div className="body found-in-files">
        {found && found.results.length > 0 && (
          <ul aria-label="Bates results">
            {found.results.map(({ file, name, page, token }, index) => (
              <li key={`${file}|${page}|${token}`}>
                <button
                  type="button"
                  className="list-row"
                  aria-current={index === selected}
                  title={found.files[file]?.path ?? name}
                  onClick={() => chooseBatesHit(index)}
                >
                  <span className="cut">
                    <mark>{token}</mark>
                  </span>
                  <span className="quiet cut">
                    Page {page}, {name}
                  </span>
                </button>
              </li>
            ))}
          </ul>
        )}
      </div>
    </>
  );
}

/**
 * With no hits the sentence still tells how many files were read.
 */
function summaryOf({ results, filesRead }: BatesSearchResult): string {
  const found = results.length > 0 ? countText(results.length, "result") : "No results";
  return `${found} in ${countText(filesRead, "file")}`;
}
