/*
 * Two lookup types describe the exchange between client and server for mail requests, both keyed
 * by the name of the request. `MailResponses` gives the type of each answer, and `MailRequests`
 * gives the type of the data sent along. A name in `MailResponses` that is missing from
 * `MailRequests`, such as `mailboxes` or `draft-upload`, has no request type here. The payloads
 * mostly come from the modules of each feature, and small generic wrappers add the account to
 * them. There are only types here, so nothing is checked at run time.
 */
import type { DismissedShareNotice, ShareNoticeDismissal, ShareNoticePage } from '../accounts/share-notices.ts'
import type { ShareAction, ShareDetail, SharePeople, ShareResult } from '../accounts/sharing.ts'
import type { AutomaticReplyAction, AutomaticReplyResult, AutomaticReplySettings } from './automatic-replies.ts'
import type {
  DraftRecord,
  DraftSaveInput,
  DraftUpload,
  SavedDraft,
  ScheduledCancelAction,
  ScheduledCancelResult,
  ScheduledPage,
  SendRequest,
  SendStatus,
} from './drafts.ts'
import type { IdentityActionResult, IdentityCreateAction, IdentitySaveAction } from './identities.ts'
import type {
  ConversationContents,
  ConversationPage,
  ConversationRow,
  InlineImage,
  Mailbox,
  MessagePage,
  MessageRecord,
  PreparedDownload,
  QuotaItem,
  TnefFile,
  WritingOptions,
} from './mail.ts'
import type {
  CheckedProgram,
  RuleProgram,
  RuleSetAction,
  RuleSetDetail,
  RuleSetList,
  RuleSetResult,
  RuleWarning,
} from './mail-rules.ts'
import type {
  ExportScope,
  ExportTicket,
  ImportCandidates,
  ImportCandidatesAction,
  ImportOptions,
  ImportReceipt,
  ImportRenewAction,
  ImportResolveAction,
  ImportReview,
  ImportReviewAction,
  ImportUpload,
} from './mail-transfer.ts'
import type { LatestMailSummary, MailNotificationBatch } from './notifications.ts'
import type {
  ImageTrustAction,
  ImageTrustDocument,
  KeywordAction,
  MailboxAction,
  MailboxActionResult,
  MembershipAction,
  MessageActionOutcome,
  MessageActionResult,
  TagCatalogAction,
  TagCatalogDocument,
} from './organizing.ts'
import type { MailTemplateAction, MailTemplateResult } from './templates.ts'

/** In the order of the actions. */
interface MessageActionOutcomes {
  /**
   * The outcome at index 2 belongs to `actions[2]` of the `BatchRequest`, so a reordered or
   * shortened list would assign results to the wrong messages.
   */
  items: MessageActionOutcome[]
}

/**
 * A name with the type `undefined`, such as `attachment`, has no typed result for a caller to
 * read.
 */
export interface MailResponses {
  /** Without a state if there were several pages. */
  mailboxes: { items: Mailbox[]; state?: string }
  quota: { items: QuotaItem[] }
  'writing-options': WritingOptions
  /**
   * Positions continue through `nextPosition`, which is null when there is no next one. Unlike in
   * `ConversationPage`, `total` can be null here, so callers must cope with an unknown count.
   */
  messages: MessagePage
  conversation: ConversationPage
  /**
   * Each item repeats the `id` and `threadId` of its row, by which the contents can be matched to
   * the rows sent in the request.
   */
  conversations: { items: ConversationContents[] }
  /**
   * Extends the summary used in lists, so code that takes a list item also accepts a complete
   * message.
   */
  message: MessageRecord
  'inline-image': InlineImage
  /** `folders` is the state in the response to `mailboxes`. */
  'mail-state': { state: string; folders: string }
  'mail-notifications': MailNotificationBatch
  'push/latest': LatestMailSummary
  /**
   * `requested` is the only status, so this type can't tell whether the sender has acted on the
   * request.
   */
  unsubscribe: { status: 'requested'; host: string }

  attachment: undefined
  'message-original': undefined
  'mail-download-check': PreparedDownload
  'mail-download': undefined
  /**
   * Each file has an `index` in addition to its name, so two files with the same name can still be
   * told apart.
   */
  tnef: { files: TnefFile[] }
  'tnef-file': undefined

  'mail-flag': MessageActionResult
  'mail-tag': MessageActionResult
  'mail-membership': MessageActionResult
  'mail-flags': MessageActionOutcomes
  'mail-tags': MessageActionOutcomes
  'mail-memberships': MessageActionOutcomes
  'mailbox-action': MailboxActionResult
  'mailbox-sharing': ShareDetail
  'mailbox-people': SharePeople
  'mailbox-share': ShareResult
  'tag-catalog': TagCatalogDocument
  'tag-catalog-save': TagCatalogDocument
  'image-trust': ImageTrustDocument
  'image-trust-save': ImageTrustDocument

  draft: DraftRecord
  'draft-save': SavedDraft
  'draft-upload': DraftUpload
  /**
   * Has the same type as `send-status`, so one handler can process both the first answer and later
   * ones.
   */
  send: SendStatus
  'send-status': SendStatus
  scheduled: ScheduledPage
  'scheduled-cancel': ScheduledCancelResult
  'identity-create': IdentityActionResult
  'identity-save': IdentityActionResult

  /**
   * `RuleSetResult` extends this list, so the answer to `rule-action` also brings a `revision` for
   * the next change.
   */
  rules: RuleSetList
  rule: RuleSetDetail
  'rule-validate': CheckedProgram
  'rule-action': RuleSetResult
  'rule-trouble': RuleWarning | null
  'automatic-replies': AutomaticReplySettings
  'automatic-replies-save': AutomaticReplyResult

  /** `newest` is the id of the latest notification. */
  'share-notification-status': { available: boolean; newest?: string }
  'share-notifications': ShareNoticePage
  'share-notification-dismiss': DismissedShareNotice

  'mail-export-prepare': ExportTicket
  'mail-export': undefined
  'mail-import-options': ImportOptions
  'mail-import-upload': ImportUpload
  'mail-import-review': ImportReview
  'mail-import-renew': ImportReview
  'mail-import-execute': ImportReceipt
  'mail-import-check': ImportReceipt
  'mail-import-candidates': ImportCandidates
  'mail-import-resolve': ImportReceipt
  'mail-import-cancel': { ok: true }
  'mail-import-forget': { ok: true }
  'mail-import-release': { ok: true }

  'mail-templates': MailTemplateResult
}

/**
 * Keeps the account outside the action. For `mail-import-renew`, `accountId` stands next to an
 * `action` with `id`, `revision` and `uploadId`.
 */
interface ActionRequest<Action> {
  accountId: string
  action: Action
}

/** For up to 1,000 different messages. */
interface BatchRequest<Action> {
  accountId: string
  actions: Action[]
}

/**
 * Each name here also exists in `MailResponses`, but nothing in the declarations enforces that. A
 * new request with data needs an entry in both.
 */
export interface MailRequests {
  /** Reads the conversations of up to 100 rows that were loaded without them. */
  conversations: { accountId: string; mailboxId: string; excludeMailboxId?: string; rows: ConversationRow[] }
  unsubscribe: { accountId: string; id: string }

  'mail-flag': ActionRequest<KeywordAction>
  'mail-tag': ActionRequest<KeywordAction>
  'mail-membership': ActionRequest<MembershipAction>
  'mail-flags': BatchRequest<KeywordAction>
  'mail-tags': BatchRequest<KeywordAction>
  'mail-memberships': BatchRequest<MembershipAction>
  'mailbox-action': ActionRequest<MailboxAction>
  'mailbox-share': ActionRequest<ShareAction>
  'tag-catalog-save': ActionRequest<TagCatalogAction>
  'image-trust-save': ActionRequest<ImageTrustAction>

  'draft-save': { accountId: string; draft: DraftSaveInput }
  send: { accountId: string; draft: SendRequest }
  'scheduled-cancel': ActionRequest<ScheduledCancelAction>
  'identity-create': ActionRequest<IdentityCreateAction>
  'identity-save': ActionRequest<IdentitySaveAction>

  'rule-validate': { accountId: string; program: RuleProgram }
  'rule-action': ActionRequest<RuleSetAction>
  'automatic-replies-save': ActionRequest<AutomaticReplyAction>

  'share-notification-dismiss': ActionRequest<ShareNoticeDismissal>

  'mail-templates': ActionRequest<MailTemplateAction>

  /** Needs either `ids` or `scope`. */
  'mail-export-prepare': { accountId: string; ids?: string[]; scope?: ExportScope }
  'mail-import-review': ActionRequest<ImportReviewAction>
  'mail-import-renew': ActionRequest<ImportRenewAction>
  'mail-import-execute': ImportReference
  'mail-import-check': { accountId: string; id: string }
  'mail-import-candidates': ActionRequest<ImportCandidatesAction>
  'mail-import-resolve': ActionRequest<ImportResolveAction>
  'mail-import-cancel': ImportReference
  'mail-import-forget': ImportReference
  'mail-import-release': { accountId: string; uploadId: string }
}

/** Identifies an import as the user has seen it in the history. */
interface ImportReference {
  accountId: string
  id: string
  /**
   * Taken from the `ImportReceipt`. `mail-import-check` does without it and needs only the id.
   */
  revision: string
}
