import type { PublicSession } from '../../shared/accounts/session.ts'
import type { ApiResponses } from '../../shared/api.ts'
import { ATTACHMENT_LIMIT } from '../../shared/lib/attachment-limit.ts'
import { isNonEmptyString, isObject, isWholeNumber } from '../../shared/lib/json.ts'
import { transferTimeout } from '../../shared/lib/transfer-time.ts'
import type { DraftUpload } from '../../shared/mail/drafts.ts'
import type { PreparedDownload, TnefFile, WritingOptions } from '../../shared/mail/mail.ts'
import type { ExportScope } from '../../shared/mail/mail-transfer.ts'
import { hasCrashed, watchForCrash } from '../lib/crash-detection.ts'
import { accountApi } from './account-api.ts'
import { calendarSource } from './calendar-source.ts'
import { contactsSource } from './contacts-source.ts'
import { draftScope } from './draft-scope.ts'
import { rememberUpload, saveWithReuploads } from './draft-uploads.ts'
import { filesSource } from './files-source.ts'
import { hasSearchCriteria, isSearch } from './is-search.ts'
import { loadMessageNormalizer } from './load-message-normalizer.ts'
import { mailImport } from './mail-import.ts'
import { automaticReplies, mailRules } from './mail-rules.ts'
import { meetings } from './meetings.ts'
import type { MailMessage, RowConversation } from './message.ts'
import { MessageDisplayError, messageCrashId } from './message-display-error.ts'
import { normalizeMessage, normalizeMessageWithThread, rowConversation } from './normalize-message.ts'
import { type ApiRequest, type Parameters, REQUEST_TIMEOUT_MS } from './request.ts'
import type {
  DownloadLink,
  FetchedFile,
  LiveSource,
  MailFolder,
  MailQuery,
  MailSource,
  PreparedExport,
} from './source.ts'
import { uploadWithProgress } from './upload.ts'

/** The page size after the first page. */
const LATER_PAGE_SIZE = 100
const UNSUBSCRIBE_TIMEOUT_MS = 20_000
const MESSAGE_TIMEOUT_MS = 60_000

/** The mail of one account of a signed-in connection. Each member calls one route of the local API. */
export function createLiveSource(session: PublicSession, accountId: string): LiveSource {
  const account = session.accounts.find(({ id }) => id === accountId)
  const scope = draftScope(session.serverId, session.username, accountId)
  const hasCapability = (capability: string) =>
    account?.capabilities.includes(`urn:ietf:params:jmap:${capability}`) ?? false
  const writable = session.mailActionsAvailable && account?.readOnly !== true
  const { connection, path, get, post, action, read } = accountApi(session, accountId)
  /** The total size of the attachments of each draft, by `draftId`. */
  const attachmentBytes = new Map<string, number>()
  let folders: MailFolder[] = []
  let loadedFoldersState: string | undefined
  let currentFoldersState: string | undefined

  const raw = (route: keyof ApiResponses, parameters: Parameters, options: ApiRequest) =>
    connection.request(path(route, parameters), options)

  const download = async (id: string, partId: string | undefined, signal?: AbortSignal): Promise<DownloadLink> => {
    const file = await get('mail-download-check', { id, partId }, signal)
    if (!isDownload(file)) throw new Error('The download could not be prepared. Try again.')
    const { name, size, revision } = file
    return { name, size, url: connection.url(path('mail-download', { id, partId, revision })) }
  }
  const fetchFile = async (
    route: keyof ApiResponses,
    parameters: Parameters,
    signal: AbortSignal | undefined,
    errorText: string,
  ) => {
    const timeoutMs = transferTimeout(ATTACHMENT_LIMIT, REQUEST_TIMEOUT_MS)
    return readFetchedFile(await raw(route, parameters, { signal, timeoutMs }), errorText)
  }

  let writingOptions: WritingOptions | undefined
  const noteAttachments = (draftId: string, files: readonly { size: number }[] = []) =>
    attachmentBytes.set(
      draftId,
      files.reduce((sum, { size }) => sum + size, 0),
    )
  /** If the connection stalls, the composer can't be closed for this long. So it depends on the size of the message. */
  const draftTimeout = (draftId?: string) =>
    transferTimeout(2 * (attachmentBytes.get(draftId ?? '') ?? ATTACHMENT_LIMIT), MESSAGE_TIMEOUT_MS)

  const prepareExport = async (
    selection: { ids: string[] } | { scope: ExportScope },
    signal?: AbortSignal,
  ): Promise<PreparedExport> => {
    const request = { accountId, ...selection }
    const prepared = await post('mail-export-prepare', request, signal, 0)
    const { ticket, name, bytes: size, count } = prepared
    return { name, size, count, url: connection.url(path('mail-export', { ticket })) }
  }

  const uploadFile: NonNullable<MailSource['uploadDraftFile']> = (file, signal, onProgress) => {
    const type = file.type.split(';')[0]!.trim().toLowerCase() || 'application/octet-stream'
    const url = connection.url(path('draft-upload', { name: file.name, type }))
    const isReceipt = (value: unknown) => isDraftUpload(value, file.size)
    return uploadWithProgress(url, file, session.csrf, isReceipt, signal, onProgress)
  }

  return {
    mode: 'live',
    draftScope: scope,
    accountId,
    accountName: account?.name ?? accountId,
    username: session.username,
    contacts: contactsSource(session, accountId),
    calendar: calendarSource(session),
    files: filesSource(session),

    async mailState(signal) {
      const response = await get('mail-state', {}, signal)
      currentFoldersState = response.folders
      return response.state
    },
    async mailboxes(signal) {
      const response = await get('mailboxes', {}, signal)
      folders = response.items
      loadedFoldersState = response.state
      return folders
    },
    foldersChanged: () => loadedFoldersState === undefined || loadedFoldersState !== currentFoldersState,
    async page(query, signal) {
      // Later pages can be larger: the user doesn't watch them load, and wants to get far when scrolling.
      const limit = query.position ? LATER_PAGE_SIZE : undefined
      const page = await get('messages', { ...pageParameters(query, folders), limit }, signal)
      const items = page.items.map((item): MailMessage => {
        const row = normalizeMessageWithThread(item, folders)
        return query.rowsFirst && page.grouped && !row.threadSize ? { ...row, threadPending: true } : row
      })
      return { ...page, items }
    },
    async conversations(rows, mailboxId, signal) {
      const parameters = { accountId, mailboxId, excludeMailboxId: trashToExclude(mailboxId, folders) }
      const messages = rows.map(({ id, threadId }) => ({ id, threadId }))
      const results: RowConversation[] = []
      // The server limits the number of messages that it returns per request.
      for (let first = 0; first < messages.length; first += LATER_PAGE_SIZE) {
        const request = { ...parameters, rows: messages.slice(first, first + LATER_PAGE_SIZE) }
        const { items } = await post('conversations', request, signal)
        results.push(...items.map((item) => rowConversation(item, folders)))
      }
      return results
    },
    async tagPage(position, signal) {
      const page = await get('messages', { position }, signal)
      return { ...page, items: page.items.map((item) => normalizeMessage(item, folders)) }
    },
    async message(id, signal, preview): Promise<MailMessage> {
      const crashId = messageCrashId(scope, id)
      if (await hasCrashed(crashId))
        throw new MessageDisplayError('Tavro stopped working when this message was last opened.')
      const [record, normalizeFullMessage] = await Promise.all([
        get('message', { id, preview }, signal),
        loadMessageNormalizer(),
      ])
      const message = await readWithCrashDetection(crashId, () => normalizeFullMessage(record, folders))
      return { ...message, expandedPreview: preview === 'expanded' }
    },
    async conversation(id, position = 0, state, signal) {
      const page = await get('conversation', { id, position, state }, signal)
      return { ...page, items: page.items.map((item) => normalizeMessage(item, folders)) }
    },
    inlineImage: (id, partId, signal) => get('inline-image', { id, partId }, signal),
    attachment: (id, partId, signal) =>
      fetchFile('attachment', { id, partId }, signal, 'The attachment could not be downloaded.'),
    attachmentDownload: (id, partId, signal) => download(id, partId, signal),
    originalMessage: (id, signal) => download(id, undefined, signal),
    async tnefFiles(id, partId, signal) {
      const timeoutMs = transferTimeout(ATTACHMENT_LIMIT, REQUEST_TIMEOUT_MS)
      const response = await connection.api<'tnef'>(path('tnef', { id, partId }), { signal, timeoutMs })
      return (response.files ?? []).filter(isTnefFile)
    },
    tnefFile: (id, partId, index, signal) =>
      fetchFile('tnef-file', { id, partId, index }, signal, 'The file could not be downloaded.'),
    unsubscribe: (id) => post('unsubscribe', { accountId, id }, undefined, UNSUBSCRIBE_TIMEOUT_MS),
    async writingOptions(signal) {
      writingOptions = await get('writing-options', {}, signal)
      return writingOptions
    },
    lastWritingOptions: () => writingOptions,
    ...(hasCapability('quota') && { quota: read('quota') }),

    async loadDraft(id, signal) {
      const draft = await get('draft', { id }, signal, draftTimeout())
      noteAttachments(draft.draftId, draft.attachments)
      return draft
    },
    loadCurrentDraft: (draftId) => get('draft', { draftId }, undefined, draftTimeout()),
    saveDraft(draft) {
      noteAttachments(draft.draftId, draft.attachments)
      const timeoutMs = draftTimeout(draft.draftId)
      return saveWithReuploads(
        draft,
        (currentDraft) => post('draft-save', { accountId, draft: currentDraft }, undefined, timeoutMs),
        uploadFile,
      )
    },
    uploadDraftFile: async (file, signal, onProgress) =>
      rememberUpload(file, await uploadFile(file, signal, onProgress)),
    sendDraft: (draft) => post('send', { accountId, draft }, undefined, draftTimeout(draft.draftId)),
    sendStatus: ({ id, draftId }) => get('send-status', { id, draftId }),
    scheduled: ({ status, position = 0, queryState }, signal) =>
      get('scheduled', { status, position, queryState }, signal),
    cancelScheduled: action('scheduled-cancel'),
    ...(session.templatesAvailable && {
      templates: { list: read('mail-templates'), act: action('mail-templates') },
    }),
    createIdentity: action('identity-create'),
    saveIdentity: action('identity-save'),

    exportMessages: (ids, signal) => prepareExport({ ids }, signal),
    exportScope: (scope, signal) => prepareExport({ scope }, signal),
    ...(session.mailImportAvailable && { mailImport: mailImport(session, accountId) }),

    meetings: meetings(session, accountId),

    flag: async (actions) => (await post('mail-flags', { accountId, actions })).items,
    ...(session.tagsAvailable && {
      tag: async (actions) => (await post('mail-tags', { accountId, actions })).items,
    }),
    membership: async (actions) => (await post('mail-memberships', { accountId, actions })).items,
    manageMailbox: action('mailbox-action'),
    ...(hasCapability('mail:share') && {
      mailboxSharing: {
        load: (id, signal) => get('mailbox-sharing', { id }, signal),
        people: (id, query, signal) => get('mailbox-people', { id, query }, signal),
        save: action('mailbox-share'),
      },
    }),
    ...(session.tagCatalogAccounts.includes(accountId) && {
      tagCatalogSync: { writable, read: read('tag-catalog'), save: action('tag-catalog-save') },
    }),
    ...(session.imageTrustAccounts.includes(accountId) && {
      imageTrust: { writable, read: read('image-trust'), save: action('image-trust-save') },
    }),
    ...(hasCapability('sieve') && {
      rules: mailRules(session, accountId),
      ...(hasCapability('vacationresponse') && {
        automaticReplies: automaticReplies(session, accountId),
      }),
    }),
  }
}

/** Messages from others can crash the browser. */
async function readWithCrashDetection(crashId: string, read: () => MailMessage): Promise<MailMessage> {
  const done = watchForCrash(crashId)
  try {
    // Firefox writes to the local storage only after the current task.
    await nextTask()
    const message = read()
    // Reading and rendering a large message in the same task would block the page for too long.
    await nextTask()
    return message
  } catch (error) {
    throw new MessageDisplayError('Part of this message could not be read.', { cause: error })
  } finally {
    // Removed later, because rendering the message right after this sets the same marker.
    setTimeout(done)
  }
}

function nextTask(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve))
}

/** Folders exclude messages that are also in the trash. The trash itself and searches include them. */
function pageParameters({ search, ...rest }: MailQuery, folders: MailFolder[]): Parameters {
  const isSearching = isSearch(rest.query, search)
  return {
    excludeMailboxId: isSearching ? undefined : trashToExclude(rest.mailboxId, folders),
    search: hasSearchCriteria(search) ? JSON.stringify(search) : undefined,
    ...rest,
  }
}

function trashToExclude(mailboxId: string, folders: MailFolder[]): string | undefined {
  const trash = folders.find(({ role }) => role === 'trash')
  return trash?.id === mailboxId ? undefined : trash?.id
}

async function readFetchedFile(response: Response, errorText: string): Promise<FetchedFile> {
  if (response.headers.get('content-type') !== 'application/octet-stream') throw new Error(errorText)
  const [, name] = /filename\*=UTF-8''([^;]+)/i.exec(response.headers.get('content-disposition') ?? '') ?? []
  return { name: name ? decodeURIComponent(name) : 'Attachment', blob: await response.blob() }
}

function isDownload(value: unknown): value is PreparedDownload {
  if (!isObject(value) || typeof value.name !== 'string' || !isWholeNumber(value.size)) return false
  return typeof value.revision === 'string' && /^[0-9a-f]{64}$/.test(value.revision)
}

function isDraftUpload(value: unknown, size: number): value is DraftUpload {
  if (!isObject(value) || value.size !== size) return false
  return (
    isNonEmptyString(value.uploadId) &&
    isNonEmptyString(value.blobId) &&
    isNonEmptyString(value.name) &&
    isNonEmptyString(value.type)
  )
}

function isTnefFile(value: unknown): value is TnefFile {
  if (!isObject(value)) return false
  return (
    isWholeNumber(value.index) &&
    isNonEmptyString(value.name) &&
    typeof value.mediaType === 'string' &&
    isWholeNumber(value.size)
  )
}
