import type { DurableStore } from "./records";

const refuse = () => Promise.reject(new Error("this browser keeps no database"));

/** Stands in where the browser has no database, as in some private windows. Nobody is told that something is kept here. */
export const NO_DATABASE: DurableStore = {
  appendJournal: refuse,
  readJournal: async () => [],
  putDraft: refuse,
  getDraft: async () => null,
  dropDraft: async () => {},
  keysWithDrafts: async () => new Set(),
  putFile: refuse,
  getFile: async () => null,
  listFiles: async () => [],
  deleteFile: async () => {},
};
