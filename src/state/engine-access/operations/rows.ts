/** The rows of the markup list, which stand in the state of the application, and the selection. */
export interface RowOperations {
  /** Makes all rows anew. */
  publish(): void;
  /** With `reveal` the first one is brought into view. In a preview it is picked there. */
  select(ids: readonly string[], reveal?: boolean): void;
}
