import { appStore } from "@app/state/app-store/appStore";
import type { LifecycleOperations } from "@app/state/engine-access/operations/lifecycle";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import type { Adapter } from "../../engine/adapter";
import type { InnerLifecycleOperations } from "../../engine/innerOperations";
import { bytesOperations } from "./bytesOperations";
import { previewOperations } from "./previews";
import { publishForm } from "./publishForm";
import { sheetBoxesOf } from "./sheets";
import { showingOperations } from "./showing";

/** Opening, showing, leaving and closing drawings. */
export function lifecycleOperations(adapter: Adapter): LifecycleOperations & InnerLifecycleOperations {
  const { state } = adapter;
  return {
    ...showingOperations(adapter),
    ...previewOperations(adapter),
    ...bytesOperations(adapter),

    pageBoxes: (pageNumber) => state.doc && sheetBoxesOf(state.doc.backend, pageNumber),
    readerSpace: (pageNumber) =>
      state.doc && pageNumber >= 1 && pageNumber <= state.doc.backend.pageCount
        ? readerSpace(state.doc.backend.geometry(pageNumber - 1), state.viewer?.rotation)
        : null,
    publishForms: () => publishForm(state.doc?.forms ?? null),
    setLayout(mode) {
      adapter.requireEngine("viewer");
      state.viewer?.setMode(mode);
      appStore.set({ layout: mode });
    },
    rotate(degrees) {
      adapter.requireEngine("viewer");
      const { viewer } = state;
      viewer?.setRotation((((viewer.rotation + degrees) % 360) + 360) % 360);
    },
  };
}
