import { OPERATION } from "../../document/renderer/operations";
import type { OperatorList } from "../../document/renderer/rendererLibrary";

/** The place of the argument that sends an annotation to a canvas of its own. */
const OWN_CANVAS = 4;

/**
 * A filter for one render that draws only these annotations, each on a canvas of its own where the render collects
 * such canvases. It marks them in the drawing list itself, so it works only for renders on the page's thread.
 */
export function annotationOperatorFilter(
  ids: ReadonlySet<string>,
): (index: number, operatorList: OperatorList) => boolean {
  const verdicts: boolean[] = [];
  let isKept = false;
  return (index, { fnArray, argsArray }) => {
    for (let i = verdicts.length; i <= index; i++) {
      if (fnArray[i] === OPERATION.beginAnnotation && claim(argsArray[i], ids)) isKept = true;
      verdicts.push(isKept);
      if (fnArray[i] === OPERATION.endAnnotation) isKept = false;
    }
    return verdicts[index];
  };
}

/** True for the begin of an annotation that is asked for and has a place on the page. */
function claim(args: unknown, ids: ReadonlySet<string>): boolean {
  if (!Array.isArray(args)) return false;
  const [id, rect] = args;
  if (typeof id !== "string" || !ids.has(id) || !Array.isArray(rect)) return false;
  args[OWN_CANVAS] = true;
  return true;
}
