import { PathUnpacker } from "../packedPaths";
import { OPERATOR_LIST_MESSAGE, type OperatorListChunk } from "../workers";

/** Gives the packed paths of drawing lists their operands back as they arrive. */
export function unpackPaths(scope: Pick<EventTarget, "addEventListener">): void {
  const unpacker = new PathUnpacker();
  scope.addEventListener("message", (event) => {
    const { data: message } = event as MessageEvent<{ action?: unknown; data?: OperatorListChunk } | null>;
    if (message?.action === OPERATOR_LIST_MESSAGE && message.data) unpacker.unpack(message.data);
  });
}
