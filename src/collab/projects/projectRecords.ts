/*
 * Checks unknown data against the shape of a project record, going down from the record into its
 * members, checkouts and revisions. Small predicates for texts, known words, lists and maps are
 * combined, and one bad part makes the whole record fail.
 */
import { FOLDER_ACCESS, type Project } from "@app/model/hub/project";
import { isPlainObject } from "@quorvel/core/plainObject";
import { PERSONAL } from "../library/store/libraryItems";
import { ROLES } from "./projectModel";

/**
 * Records come from servers and from other versions of the application. What is more in them is kept. None can be the
 * person's own documents: these would go to the server that says so.
 */
export function isProject(value: unknown): value is Project {
  return (
    isPlainObject(value) &&
    hasTexts(value, ["id", "code", "name", "created", "owner"]) &&
    value.id !== PERSONAL &&
    (value.access === "private" || value.access === "open") &&
    isOneOf(FOLDER_ACCESS, value.defaultAccess) &&
    isListOf(value.members, isMember) &&
    isMapOf(value.checkouts, (checkout) => hasTexts(checkout, ["by", "since"])) &&
    isMapOf(value.revisions, (revisions) => isListOf(revisions, isRevision))
  );
}

/**
 * The folders map may be missing, but once present each of its levels must be a word from
 * FOLDER_ACCESS.
 */
function isMember(value: unknown): boolean {
  return (
    isPlainObject(value) &&
    hasTexts(value, ["email", "name", "invited"]) &&
    isOneOf(["owner", "invited", "allowed", "blocked"], value.status) &&
    isOneOf(Object.keys(ROLES), value.role) &&
    isListOf(value.permissions, (permission) => typeof permission === "string") &&
    (value.folders === undefined || isMapOf(value.folders, (level) => isOneOf(FOLDER_ACCESS, level)))
  );
}

function isRevision(value: unknown): boolean {
  const isNumbered = isPlainObject(value) && typeof value.number === "number" && typeof value.size === "number";
  return isNumbered && hasTexts(value, ["author", "date", "comment", "blobKey"]);
}

function hasTexts(value: unknown, members: readonly string[]): boolean {
  return isPlainObject(value) && members.every((member) => typeof value[member] === "string");
}

/**
 * The typeof test comes first because includes is typed for strings, and the value is still
 * unknown here.
 */
function isOneOf(known: readonly string[], value: unknown): boolean {
  return typeof value === "string" && known.includes(value);
}

/**
 * An empty list passes, since every holds for no elements: members as [] is accepted.
 */
function isListOf(value: unknown, isGood: (element: unknown) => boolean): boolean {
  return Array.isArray(value) && value.every(isGood);
}

/**
 * Looks at the values alone, so keys go unchecked and {} passes.
 */
function isMapOf(value: unknown, isGood: (element: unknown) => boolean): boolean {
  return isPlainObject(value) && Object.values(value).every(isGood);
}
