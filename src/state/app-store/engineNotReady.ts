/** Thrown when the engine adapter or one of the engine's parts is missing. */
export class EngineNotReadyError extends Error {
  override readonly name = "EngineNotReadyError";

  constructor(
    readonly part: string,
    detail?: string,
  ) {
    super(`Engine package not ready: ${part}${detail ? ` (${detail})` : ""}`);
  }
}
