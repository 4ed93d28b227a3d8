import { MethodError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { changesOf } from '../protocol/changes.ts'
import { accountOf, type Context, type DataType } from '../protocol/context.ts'
import { knownId } from '../protocol/creation-ids.ts'
import { type Conditions, compileFilter } from '../protocol/filter.ts'
import { getObjects } from '../protocol/get.ts'
import { page, queryChanges } from '../protocol/query.ts'
import { type Comparison, sorted } from '../protocol/sort.ts'
import type { Account } from '../store/account.ts'
import { timeText } from '../store/clock.ts'
import type { FileNode } from '../store/files.ts'
import { FORBIDDEN_CHARACTERS, FORBIDDEN_NODE_NAMES, LONGEST_FILE_NAME, NEWER_KINDS } from './file-node-rules.ts'
import { setFileNodes } from './file-node-set.ts'

const COMMON = ['parentId', 'blobId', 'target', 'name', 'size', 'created', 'modified', 'accessed', 'changed']
const MORE = ['executable', 'isSubscribed', 'myRights', 'shareWith', 'role']
const OLDER_DEFAULTS = ['nodeType', 'type', ...COMMON, ...MORE]
const NEWER_DEFAULTS = ['@type', 'mediaType', ...COMMON, ...MORE]

function propertyOf(node: FileNode, property: string, account: Account, { user, switches, store }: Context): unknown {
  const isNewer = switches.newerFiles
  switch (property) {
    case 'created':
    case 'modified':
      return timeText(node[property])
    case 'changed':
      return timeText(node.modified)
    case 'accessed':
      return timeText(store.clock.now())
    case 'isSubscribed':
      return true
    case 'role':
      return null
    case 'target':
      return isNewer ? node.target : null
    case 'nodeType':
      return isNewer ? undefined : node.kind
    case 'type':
      return isNewer ? undefined : node.type
    case '@type':
      return isNewer ? NEWER_KINDS[node.kind] : undefined
    case 'mediaType':
      return isNewer ? node.type : undefined
    case 'myRights':
      return isNewer && node.kind !== 'directory' ? null : account.files.rightsOf(node, user, isNewer)
    case 'shareWith':
      return sharesOf(node, account, user, isNewer)
    default:
      return node[property as keyof FileNode]
  }
}

function sharesOf(node: FileNode, account: Account, user: Account, isNewer: boolean): JsonObject | null {
  if (!account.files.rightsOf(node, user, isNewer).mayShare) return null
  return isNewer && (node.kind !== 'directory' || node.shareWith.size === 0) ? null : Object.fromEntries(node.shareWith)
}

const bytes = (a: string, b: string) => Buffer.compare(Buffer.from(a), Buffer.from(b))
const olderSorts: Record<string, Comparison<FileNode>> = {
  name: (a, b) => bytes(a.name, b.name),
  size: (a, b) => (a.size ?? 0) - (b.size ?? 0),
  nodeType: (a, b) => bytes(a.kind, b.kind),
}
const newerSorts: Record<string, Comparison<FileNode>> = {
  ...olderSorts,
  created: (a, b) => a.created - b.created,
  modified: (a, b) => a.modified - b.modified,
  type: (a, b) => bytes(a.type ?? '', b.type ?? ''),
}

/** What an account says of its files; the newer form has other names for some of it. */
export function fileNodeCapability(mayCreateTopLevelFileNode: boolean, isNewer: boolean): JsonObject {
  return {
    maxFileNodeDepth: null,
    maxSizeFileNodeName: LONGEST_FILE_NAME,
    forbiddenNameChars: FORBIDDEN_CHARACTERS,
    fileNodeQuerySortOptions: Object.keys(isNewer ? newerSorts : olderSorts),
    mayCreateTopLevelFileNode,
    caseInsensitiveNames: false,
    webTrashUrl: null,
    webUrlTemplate: null,
    webWriteUrlTemplate: null,
    ...(isNewer
      ? { supportedNodeTypes: Object.values(NEWER_KINDS), forbiddenNames: FORBIDDEN_NODE_NAMES }
      : { forbiddenNodeNames: FORBIDDEN_NODE_NAMES }),
  }
}

/** Whatever else a filter names is passed over, so that it finds too much. */
const conditionsOf = ({ files }: Account): Conditions<FileNode> => ({
  isTopLevel: (wanted: boolean) => (node) => (node.parentId === null) === wanted,
  parentId: (id: string | null) => {
    if (id === null) throw new MethodError('invalidArguments', 'No folder is named.')
    const shown = files.shown()
    return (node) => node.parentId === id && shown.has(node)
  },
  ancestorId: (id: string) => {
    const shown = files.shown()
    return (node) => shown.has(node) && (node.id === id || files.above(node).some((above) => above.id === id))
  },
  descendantId: (id: string) => {
    const node = files.nodes.get(id)
    const above = new Set(node && files.above(node).map((one) => one.id))
    return (one) => above.has(one.id)
  },
  nodeType: (kind: string) => (node) => node.kind === kind,
  name: (name: string) => (node) => node.name === name,
  nameMatch: (pattern: string) => {
    if (JSON.stringify(pattern) !== `"${pattern}"`) throw new MethodError('invalidArguments', 'Unfit pattern.')
    const expression = pattern
      .replace(/[.+^${}()|[\]]/g, '\\$&')
      .replaceAll('*', '.*')
      .replaceAll('?', '.')
    const wanted = new RegExp(`^${expression}$`, 'isu')
    return (node) => wanted.test(node.name)
  },
  minSize: (size: number) => (node) => (node.size ?? 0) >= size,
  maxSize: (size: number) => (node) => (node.size ?? 0) < size,
})

function known(filter: unknown, names: ReadonlySet<string>): JsonObject {
  const given = (filter ?? {}) as JsonObject
  if (Array.isArray(given.conditions)) {
    return { ...given, conditions: given.conditions.map((inner: unknown) => known(inner, names)) }
  }
  return Object.fromEntries(Object.entries(given).filter(([name]) => names.has(name)))
}

function queried(account: Account, args: JsonObject, context: Context): string[] {
  const { newerFiles } = context.switches
  const conditions = conditionsOf(account)
  const fits = compileFilter(known(args.filter, new Set(Object.keys(conditions))), conditions)
  const nodes = account.files.nodes.all().filter((node) => account.files.maySee(node, context.user, newerFiles))
  const sorts = newerFiles ? newerSorts : olderSorts
  const sort = ((args.sort ?? []) as JsonObject[]).filter(({ property }) => Object.hasOwn(sorts, String(property)))
  return sorted(nodes.filter(fits), sort, sorts).map(({ id }) => id)
}

export const fileNode: DataType = {
  name: 'FileNode',
  methods: {
    get(args, context) {
      const account = accountOf(args, context)
      const { files } = account
      const { newerFiles } = context.switches
      const maySee = (node: FileNode) => files.maySee(node, context.user, newerFiles)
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
        const asked = new Set((args.ids as string[]).map((id) => knownId(id, context.createdIds)))
        const shown = files.shown()
        const above = new Set(
          [...asked].map((id) => find(id) ?? ROOT).flatMap((node) => (shown.has(node) ? files.above(node) : [])),
        )
        const parents = [...above].filter((node) => !asked.has(node.id) && maySee(node)).map(({ id }) => id)
        list.push(...getObjects({ ...args, ids: parents }, context, source).list)
      }
      return { accountId: account.id, state: account.journal.state('FileNode'), list, notFound }
    },
    changes: changesOf('FileNode'),
    query(args, context) {
      const account = accountOf(args, context)
      const queryState = account.journal.state('FileNode')
      const found = page(args, queried(account, args, context))
      return { accountId: account.id, queryState, canCalculateChanges: true, ...found }
    },
    queryChanges(args, context) {
      const account = accountOf(args, context)
      return queryChanges(account, 'FileNode', args, queried(account, args, context))
    },
    set: (args, context) => setFileNodes(args, context, accountOf(args, context)),
  },
}

/** Stands in for what is not there: nothing lies above it. */
const ROOT = { parentId: null } as FileNode
