/*
 * Reads files into one source and shows its pages as tiles with check boxes. The choice belongs to
 * the caller: reading files, the All and None buttons and the tiles all report a complete new
 * PickedPages through onChange. Dropped files and files from the button take the same path through
 * add. A thumbnail is drawn only when its tile scrolls into view, which keeps large files
 * affordable.
 */
import "./sourcePicker.css";
import { readSources } from "@app/commands/pages/insert-replace-extract/readSources";
import { renderSourceThumb } from "@app/commands/pages/insert-replace-extract/sourcePictures";
import { togglePage } from "@app/commands/pages/pageSelection";
import { countText, formatFileSize } from "@app/model/wording";
import type { InsertSource } from "@app/state/panel-stores/pagePanelStore";
import { Button } from "@app/widgets/button/Button";
import { FileButton } from "@app/widgets/button/FileButton";
import { Notice } from "@app/widgets/notices";
import { fileDrop } from "@app/widgets/view-aids/fileDrop";
import { useFileReading } from "@app/widgets/view-aids/useFileReading";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { useEffect, useRef } from "react";

/**
 * Limits the tiles, not the choice: for a file of 300 pages, 200 tiles are shown, while All still
 * picks 300 pages.
 */
const MAX_TILES = 200;
const TILE_WIDTH = 96;
/**
 * Lists both media types and file endings for the file button's accept filter.
 */
const TYPES = "application/pdf,.pdf,image/png,image/jpeg,.png,.jpg,.jpeg";

/** The pages that were chosen of another file. */
export interface PickedPages {
  readonly source: InsertSource | null;
  /** In ascending order. */
  readonly pages: readonly PageNumber[];
}

/**
 * Page numbers count from 1, so a count of 3 gives 1, 2, 3. The ascending order is what
 * PickedPages asks for.
 */
export function allPagesOf({ pageCount }: InsertSource): PageNumber[] {
  return Array.from({ length: pageCount }, (_, index) => index + 1);
}

interface SourcePickerProps {
  readonly chosen: PickedPages;
  readonly onChange: (chosen: PickedPages) => void;
}

/** Takes files from the disk, joins them, and lets the person choose among their pages. */
export function SourcePicker({ chosen: { source, pages }, onChange }: SourcePickerProps) {
  // New files replace the earlier source and start with all pages picked. If reading them throws,
  // onChange isn't reached and the former choice stays.
  const { isReading, problem, add } = useFileReading(async (files) => {
    const read = await readSources(files);
    onChange({ source: read.source, pages: allPagesOf(read.source) });
    // The hook expects a list of notes, so a missing note becomes an empty list.
    return read.note === null ? [] : [read.note];
  });
  const tiles = source ? allPagesOf(source).slice(0, MAX_TILES) : [];
  return (
    <div className="source-picker" {...fileDrop(add)}>
      <div className="line">
        <span className="fill">
          {source ? sourceText(source, pages.length) : "Choose PDFs or pictures, or drop them here"}
        </span>
        <FileButton label="Files to take pages from" accept={TYPES} multiple busy={isReading} onPick={add}>
          {source ? "Change" : "Choose file"}
        </FileButton>
      </div>
      {problem && <Notice tone="error" text={problem} />}
      {source?.parts && (
        <ul className="files" aria-label="Files joined">
          {source.parts.map(({ name, pages: count, size }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the same file can be there twice
            <li key={index}>
              <span className="fill cut">{name}</span>
              <span className="quiet">{countText(count, "page")}</span>
              <span className="quiet">{formatFileSize(size)}</span>
            </li>
          ))}
        </ul>
      )}
      {source && (
        <>
          <div className="line">
            <Button onClick={() => onChange({ source, pages: allPagesOf(source) })}>All</Button>
            <Button onClick={() => onChange({ source, pages: [] })}>None</Button>
          </div>
          {/* biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out as a grid that scrolls */}
          <div className="tiles" role="group" aria-label="Pages of the chosen file">
            {tiles.map((page) => (
              <label key={page} className="tile">
                <SourceThumb source={source} page={page} />
                <span className="tick">
                  <input
                    type="checkbox"
                    checked={pages.includes(page)}
                    onChange={() => onChange({ source, pages: togglePage(pages, page) })}
                  />
                  {page}
                </span>
              </label>
            ))}
          </div>
        </>
      )}
    </div>
  );
}

/**
 * The number chosen is passed in separately because the source knows only its total. With a file
 * count, the title is that count and the summed size is added; two parts of 1000 and 500 bytes are
 * shown as 1500 bytes, formatted. Otherwise the name stands alone, without a size.
 */
function sourceText({ name, pageCount, fileCount, parts = [] }: InsertSource, chosen: number): string {
  const size = parts.reduce((total, part) => total + part.size, 0);
  const title = fileCount ? countText(fileCount, "file") : name;
  return `${title}, ${countText(chosen, "page")} of ${pageCount}${fileCount ? `, ${formatFileSize(size)}` : ""}`;
}

/** Drawn once it comes into view. */
function SourceThumb({ source, page }: { readonly source: InsertSource; readonly page: PageNumber }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    // Effects run after the canvas is mounted, and it is rendered unconditionally, so the
    // reference is set here.
    const element = canvas.current!;
    const seen = new IntersectionObserver((entries) => {
      // The observer also reports once right after observing starts, even for a tile out of view,
      // so the entries have to be checked.
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      // Stops watching before drawing, so scrolling back and forth doesn't draw the tile again.
      seen.disconnect();
      renderSourceThumb(source, page, element, TILE_WIDTH).catch(() => {}); // the tile stays blank
    });
    seen.observe(element);
    // Ends the watching if the tile goes away or gets another source before it was ever seen.
    return () => seen.disconnect();
  }, [source, page]);
  return (
    <span className="paper" aria-hidden="true">
      <canvas ref={canvas} />
    </span>
  );
}
