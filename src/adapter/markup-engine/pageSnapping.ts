import type { Point } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { ToolContext } from "@quorvel/tools/drawing/base/tool";
import type { MarkupSelection } from "@quorvel/tools/selection/markupSelection";
import { buildIndexInBackground } from "@quorvel/tools/snapping/backgroundIndex";
import type { PageGeometryIndex } from "@quorvel/tools/snapping/pageGeometryIndex";
import { PageSnapper } from "@quorvel/tools/snapping/pageSnapper";
import type { Adapter } from "../engine/adapter";
import type { OpenDrawing } from "../engine/openDrawing";
import { ContentPaths } from "../page-paths/contentPaths";
import { readDrawingList, walkOperatorList } from "../page-paths/pagePaths";

/** The file itself doesn't tell what paths are seen. */
class UntoldPathsError extends Error {}

/** Snaps to the lines of the drawing's pages, but for those on layers that are off. */
export function pageSnapperOf(open: Pick<OpenDrawing, "backend" | "oc">): PageSnapper {
  return new PageSnapper(
    async (page) => {
      const { backend, oc } = open;
      const layers = await oc;
      const { userUnit } = backend.geometry(page);
      const fromFile = await buildIndexInBackground(async (builder) => {
        const paths = new ContentPaths(builder, userUnit);
        if (!(await backend.walkContent(page, paths.context, layers))) throw new UntoldPathsError();
        paths.finish();
      }).catch((error) => {
        if (error instanceof UntoldPathsError) return null;
        throw error;
      });
      if (fromFile) return fromFile;
      const list = await readDrawingList(backend, page);
      return buildIndexInBackground((builder) =>
        list ? walkOperatorList(list, builder, { optionalContent: layers, userUnit }) : undefined,
      );
    },
    { priority: "points-first" },
  );
}

/** What the tools snap to: nothing while it is switched off, nor while something else than measurements is moved. */
export function snapperGate(
  { state, anySnap }: Adapter,
  snapper: PageSnapper,
  selection: MarkupSelection,
): NonNullable<ToolContext["snapper"]> {
  return {
    snap(page, point, radius) {
      if (!anySnap()) return null;
      if (state.toolId === "select" && !holdsOnlyMeasurements(selection)) return null;
      return snapper.snap(page, point, radius);
    },
  };
}

function holdsOnlyMeasurements({ size, annotations }: MarkupSelection): boolean {
  return size > 0 && annotations.every(({ measure }) => measure !== null);
}

export function snapToDrawing({ state, anySnap }: Adapter, page: PageIndex, point: Point, tolerance: number) {
  const snapper = state.doc?.mk?.snap;
  if (!snapper || !anySnap() || !(tolerance > 0)) return null;
  try {
    return snapper.snap(page, point, tolerance)?.point ?? null;
  } catch {
    return null;
  }
}

type PageLine = readonly [from: Point, to: Point, ink: number, isDashed: boolean];

/** Lists that are still in use: a busy sheet has hundreds of thousands of lines. */
const listed = new WeakMap<PageGeometryIndex, WeakRef<readonly PageLine[]>>();

/** The lines of a page from end to end, each with how heavily it is drawn, and whether in dashes. */
export async function pageLinesOf(snapper: PageSnapper, page: PageIndex): Promise<readonly PageLine[] | null> {
  const index = await snapper.index(page);
  if (!index) return null;
  const known = listed.get(index)?.deref();
  if (known) return known;
  const lines = Array.from({ length: index.stats.segments }, (_, id): PageLine => {
    const { ax, ay, bx, by, ink, dashed } = index.segment(id);
    return [{ x: ax, y: ay }, { x: bx, y: by }, ink, dashed];
  });
  listed.set(index, new WeakRef(lines));
  return lines;
}
