/*
 * Answers the JMAP calls that read, query, track and change file nodes, in one of two protocol
 * drafts chosen by switches.newerFiles. Reads go through canSee before propertyOf turns a node
 * into properties, so a hidden node looks the same as a missing one. query and queryChanges share
 * queryNodes, which compiles the filter, keeps the sorts that the draft knows and returns ids. The
 * same sort tables feed the capability, so the advertised options match the accepted ones. Writes
 * are handed to setFileNodes.
 */
import { MethodError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { changesMethod } from '../protocol/changes.ts'
import { type Context, type DataType, requireAccount } from '../protocol/context.ts'
import { resolveId } from '../protocol/creation-ids.ts'
import { type Conditions, compileFilter } from '../protocol/filter.ts'
import { getObjects } from '../protocol/get.ts'
import { queryChangesMethod, queryMethod } from '../protocol/query.ts'
import { type Comparison, sortItems } from '../protocol/sort.ts'
import type { Account } from '../store/account.ts'
import { formatTime } from '../store/clock.ts'
import type { FileNode } from '../store/files.ts'
import { FORBIDDEN_CHARACTERS, FORBIDDEN_NODE_NAMES, MAX_FILE_NAME_LENGTH, NEWER_TYPES } from './file-node-rules.ts'
import { setFileNodes } from './file-node-set.ts'

const BASIC_PROPERTIES = ['parentId', 'blobId', 'target', 'name', 'size', 'created', 'modified', 'accessed', 'changed']
const ACCESS_PROPERTIES = ['executable', 'isSubscribed', 'myRights', 'shareWith', 'role']
/**
 * The drafts differ only in how they name a node's kind and media type, so a property common to
 * both belongs in one of the shared lists above.
 */
const OLDER_DEFAULTS = ['nodeType', 'type', ...BASIC_PROPERTIES, ...ACCESS_PROPERTIES]
const NEWER_DEFAULTS = ['@type', 'mediaType', ...BASIC_PROPERTIES, ...ACCESS_PROPERTIES]

/**
 * Undefined stands for a name that belongs to the other draft, null for a property that exists but
 * has no value here. A name without a case is read from the node as stored, so a field that needs
 * conversion or a rights check needs its own case.
 */
function propertyOf(node: FileNode, property: string, account: Account, { user, switches, store }: Context): unknown {
  const isNewerDraft = switches.newerFiles
  switch (property) {
    case 'created':
    case 'modified':
      return formatTime(node[property])
    case 'changed':
      return formatTime(node.modified)
    case 'accessed':
      // No stored time is used, so the value depends on when the node is read.
      return formatTime(store.clock.now())
    case 'isSubscribed':
      return true
    case 'role':
      return null
    case 'target':
      return isNewerDraft ? node.target : null
    case 'nodeType':
      return isNewerDraft ? undefined : node.kind
    case 'type':
      return isNewerDraft ? undefined : node.type
    case '@type':
      return isNewerDraft ? NEWER_TYPES[node.kind] : undefined
    case 'mediaType':
      return isNewerDraft ? node.type : undefined
    case 'myRights':
      return isNewerDraft && node.kind !== 'directory' ? null : account.files.rightsOf(node, user, isNewerDraft)
    case 'shareWith':
      return sharesOf(node, account, user, isNewerDraft)
    default:
      return node[property as keyof FileNode]
  }
}

/**
 * Only users who may share the node learn who else has access; the others get null. With no
 * sharees, a directory yields an empty object in the older draft but null in the newer one, where
 * nodes of other kinds give null as well.
 */
function sharesOf(node: FileNode, account: Account, user: Account, isNewerDraft: boolean): JsonObject | null {
  if (!account.files.rightsOf(node, user, isNewerDraft).mayShare) return null
  return isNewerDraft && (node.kind !== 'directory' || node.shareWith.size === 0)
    ? null
    : Object.fromEntries(node.shareWith)
}

/**
 * Orders by UTF-8 bytes and not by locale, so "Z" (0x5A) comes before "a" (0x61), and "é" (0xC3
 * 0xA9) after "z".
 */
const compareBytes = (a: string, b: string) => Buffer.compare(Buffer.from(a), Buffer.from(b))
const olderSorts: Record<string, Comparison<FileNode>> = {
  name: (a, b) => compareBytes(a.name, b.name),
  // Nodes without a size sort as if they had 0 bytes.
  size: (a, b) => (a.size ?? 0) - (b.size ?? 0),
  nodeType: (a, b) => compareBytes(a.kind, b.kind),
}
const newerSorts: Record<string, Comparison<FileNode>> = {
  ...olderSorts,
  created: (a, b) => a.created - b.created,
  modified: (a, b) => a.modified - b.modified,
  type: (a, b) => compareBytes(a.type ?? '', b.type ?? ''),
}

/** Returns the capability of an account. Some of its properties have other names in the newer draft. */
export function fileNodeCapability(mayCreateTopLevelFileNode: boolean, isNewerDraft: boolean): JsonObject {
  return {
    maxFileNodeDepth: null,
    maxSizeFileNodeName: MAX_FILE_NAME_LENGTH,
    forbiddenNameChars: FORBIDDEN_CHARACTERS,
    fileNodeQuerySortOptions: Object.keys(isNewerDraft ? newerSorts : olderSorts),
    mayCreateTopLevelFileNode,
    caseInsensitiveNames: false,
    webTrashUrl: null,
    webUrlTemplate: null,
    webWriteUrlTemplate: null,
    ...(isNewerDraft
      ? { supportedNodeTypes: Object.values(NEWER_TYPES), forbiddenNames: FORBIDDEN_NODE_NAMES }
      : { forbiddenNodeNames: FORBIDDEN_NODE_NAMES }),
  }
}

/** Other conditions are ignored, so such a filter matches too much. */
const createConditions = ({ files }: Account): Conditions<FileNode> => ({
  isTopLevel: (isWanted: boolean) => (node) => (node.parentId === null) === isWanted,
  parentId: (id: string | null) => {
    if (id === null) throw new MethodError('invalidArguments', 'No folder is specified.')
    // Fetched once when the filter is compiled, and not again for each node that the returned
    // function tests.
    const listed = files.listedNodes()
    return (node) => node.parentId === id && listed.has(node)
  },
  // The folder itself matches too, not only what lies below it.
  ancestorId: (id: string) => {
    const listed = files.listedNodes()
    return (node) =>
      listed.has(node) && (node.id === id || files.ancestorsOf(node).some((ancestor) => ancestor.id === id))
  },
  // Works the other way round: it collects the ancestors of the given node once and matches those.
  // For an unknown id the set is empty, so nothing matches.
  descendantId: (id: string) => {
    const node = files.nodes.get(id)
    const ancestorIds = new Set(node && files.ancestorsOf(node).map((one) => one.id))
    return (one) => ancestorIds.has(one.id)
  },
  nodeType: (kind: string) => (node) => node.kind === kind,
  name: (name: string) => (node) => node.name === name,
  // Matches the whole name against a pattern in which * stands for any run of characters and ? for
  // a single one. Unlike the name condition, it ignores case.
  nameMatch: (pattern: string) => {
    // Holds only for strings that JSON writes without escapes, so numbers, quotes, backslashes and
    // control characters are rejected. The escaping below therefore needs no case for backslashes.
    if (JSON.stringify(pattern) !== `"${pattern}"`) throw new MethodError('invalidArguments', 'Invalid pattern.')
    // Special characters must be escaped before the wildcards are replaced, or the dots that the
    // wildcards add would be escaped too. "a.b*" first becomes "a\.b*" and then "a\.b.*".
    const expression = pattern
      .replace(/[.+^${}()|[\]]/g, '\\$&')
      .replaceAll('*', '.*')
      .replaceAll('?', '.')
    // The s flag lets wildcards match line breaks, and the u flag makes ? match a whole code
    // point, such as an emoji, instead of half of it.
    const matcher = new RegExp(`^${expression}$`, 'isu')
    return (node) => matcher.test(node.name)
  },
  // The lower bound is inclusive and the upper one exclusive: a node of 100 bytes matches minSize
  // 100 but not maxSize 100.
  minSize: (size: number) => (node) => (node.size ?? 0) >= size,
  maxSize: (size: number) => (node) => (node.size ?? 0) < size,
})

/**
 * Groups are recognised by their conditions array and cleaned recursively, while their other keys,
 * such as the operator, stay. In a plain condition only known names survive: { name: "a", other: 1
 * } becomes { name: "a" }. A missing filter becomes an empty one.
 */
function withoutUnknownConditions(filter: unknown, names: ReadonlySet<string>): JsonObject {
  const conditions = (filter ?? {}) as JsonObject
  if (Array.isArray(conditions.conditions)) {
    return {
      ...conditions,
      conditions: conditions.conditions.map((inner: unknown) => withoutUnknownConditions(inner, names)),
    }
  }
  return Object.fromEntries(Object.entries(conditions).filter(([name]) => names.has(name)))
}

function queryNodes(account: Account, args: JsonObject, context: Context): string[] {
  const { newerFiles } = context.switches
  const conditions = createConditions(account)
  const isMatch = compileFilter(withoutUnknownConditions(args.filter, new Set(Object.keys(conditions))), conditions)
  const nodes = account.files.nodes.all().filter((node) => account.files.canSee(node, context.user, newerFiles))
  const sorts = newerFiles ? newerSorts : olderSorts
  // A sort that the draft lacks is dropped, not rejected, so sorting by created has no effect in
  // the older draft. hasOwn keeps inherited names such as "toString" from passing as sorts.
  const sort = ((args.sort ?? []) as JsonObject[]).filter(({ property }) => Object.hasOwn(sorts, String(property)))
  return sortItems(nodes.filter(isMatch), sort, sorts).map(({ id }) => id)
}

export const fileNode: DataType = {
  name: 'FileNode',
  methods: {
    get(args, context) {
      const account = requireAccount(args, context)
      const { files } = account
      const { newerFiles } = context.switches
      const maySee = (node: FileNode) => files.canSee(node, context.user, newerFiles)
      // Used for the requested ids and again when parents are added, so both follow the same
      // visibility rule.
      const find = (id: string) => {
        const node = files.nodes.get(id)
        return node && maySee(node) ? node : undefined
      }
      const source = {
        find,
        all: () => files.nodes.all().filter(maySee),
        defaults: newerFiles ? NEWER_DEFAULTS : OLDER_DEFAULTS,
        value: (node: FileNode, property: string) => propertyOf(node, property, account, context),
      }
      const { list, notFound } = getObjects(args, context, source)
      if (args.fetchParents === true && Array.isArray(args.ids)) {
        // References to created objects are resolved first; otherwise a requested node could fail
        // the comparison with stored ids below and be added twice.
        const requestedIds = new Set((args.ids as string[]).map((id) => resolveId(id, context.createdIds)))
        const listed = files.listedNodes()
        const ancestors = new Set(
          [...requestedIds]
            .map((id) => find(id) ?? ROOT)
            .flatMap((node) => (listed.has(node) ? files.ancestorsOf(node) : [])),
        )
        // The set has already merged ancestors shared by several nodes. Those requested by id are
        // left out because they are in the list already, and those the user can't see are skipped.
        const parents = [...ancestors].filter((node) => !requestedIds.has(node.id) && maySee(node)).map(({ id }) => id)
        // The other arguments are kept, so parents come with the same selection of properties.
        // Only the list is used, and notFound still describes the ids that were asked for.
        list.push(...getObjects({ ...args, ids: parents }, context, source).list)
      }
      return { accountId: account.id, state: account.journal.state('FileNode'), list, notFound }
    },
    changes: changesMethod('FileNode'),
    query: queryMethod('FileNode', queryNodes),
    queryChanges: queryChangesMethod('FileNode', queryNodes),
    set: (args, context) => setFileNodes(args, context, requireAccount(args, context)),
  },
}

/** Used for requested nodes that don't exist. It has no ancestors. */
const ROOT = { parentId: null } as FileNode
