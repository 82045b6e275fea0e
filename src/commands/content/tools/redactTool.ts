import { currentAdapter } from "@app/state/engine-access";
import { BLACK, parseHexColour } from "@quorvel/core/geometry";
import { isOverText } from "@quorvel/text/page-text/textSelection";
import { defaultDrawStyle } from "@quorvel/tools/drawing/defaults";
import { RedactTool, type ToolText } from "@quorvel/tools/drawing/placement";
import { pageEditStore } from "../redaction-marks/store";

/** Marks text where a press is on text, and areas elsewhere. */
export function makeRedactTool(quadsBetween: ToolText["quadsBetween"]): RedactTool {
  const { text, fontSize, textColour, align, repeat, fill } = pageEditStore.get().overlay;
  const tool = new RedactTool({
    name: "redact",
    text: { quadsBetween },
    async textAt(page, point) {
      const pageText = await currentAdapter().engineHandles()?.text?.get(page);
      return pageText !== undefined && isOverText(pageText, point);
    },
    overlay: { text, fontSize, textColour: parseHexColour(textColour) ?? BLACK, align, repeat },
  });
  tool.setStyle({ ...defaultDrawStyle("redact"), fillColour: { ...(parseHexColour(fill) ?? BLACK), a: 1 } });
  return tool;
}
