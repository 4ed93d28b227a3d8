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
  RuleTrouble,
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
} from './organising.ts'
import type { MailTemplateAction, MailTemplateResult } from './templates.ts'

/** In the order of the actions. */
interface MessageActionOutcomes {
  items: MessageActionOutcome[]
}

export interface MailAnswers {
  /** The state is absent where several pages were read. */
  mailboxes: { items: Mailbox[]; state?: string }
  quota: { items: QuotaItem[] }
  'writing-options': WritingOptions
  messages: MessagePage
  conversation: ConversationPage
  conversations: { items: ConversationContents[] }
  message: MessageRecord
  'inline-image': InlineImage
  /** The folders' own state is that of `mailboxes`. */
  'mail-state': { state: string; folders: string }
  'mail-notifications': MailNotificationBatch
  'push/latest': LatestMailSummary
  unsubscribe: { status: 'requested'; host: string }

  attachment: undefined
  'message-original': undefined
  'mail-download-check': PreparedDownload
  'mail-download': undefined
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
  send: SendStatus
  'send-status': SendStatus
  scheduled: ScheduledPage
  'scheduled-cancel': ScheduledCancelResult
  'identity-create': IdentityActionResult
  'identity-save': IdentityActionResult

  rules: RuleSetList
  rule: RuleSetDetail
  'rule-validate': CheckedProgram
  'rule-action': RuleSetResult
  'rule-trouble': RuleTrouble | null
  'automatic-replies': AutomaticReplySettings
  'automatic-replies-save': AutomaticReplyResult

  /** `newest` is the id of the latest update. */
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

/** Something that is done to the mail of an account. */
interface Acting<Action> {
  accountId: string
  action: Action
}

/** The same for up to 1,000 messages, each named once. */
interface ActingOnMany<Action> {
  accountId: string
  actions: Action[]
}

export interface MailRequests {
  /** Up to 100 rows of a folder page that came without what their conversations hold. */
  conversations: { accountId: string; mailboxId: string; excludeMailboxId?: string; rows: ConversationRow[] }
  unsubscribe: { accountId: string; id: string }

  'mail-flag': Acting<KeywordAction>
  'mail-tag': Acting<KeywordAction>
  'mail-membership': Acting<MembershipAction>
  'mail-flags': ActingOnMany<KeywordAction>
  'mail-tags': ActingOnMany<KeywordAction>
  'mail-memberships': ActingOnMany<MembershipAction>
  'mailbox-action': Acting<MailboxAction>
  'mailbox-share': Acting<ShareAction>
  'tag-catalog-save': Acting<TagCatalogAction>
  'image-trust-save': Acting<ImageTrustAction>

  'draft-save': { accountId: string; draft: DraftSaveInput }
  send: { accountId: string; draft: SendRequest }
  'scheduled-cancel': Acting<ScheduledCancelAction>
  'identity-create': Acting<IdentityCreateAction>
  'identity-save': Acting<IdentitySaveAction>

  'rule-validate': { accountId: string; program: RuleProgram }
  'rule-action': Acting<RuleSetAction>
  'automatic-replies-save': Acting<AutomaticReplyAction>

  'share-notification-dismiss': Acting<ShareNoticeDismissal>

  'mail-templates': Acting<MailTemplateAction>

  /** Either chosen messages or a scope. */
  'mail-export-prepare': { accountId: string; ids?: string[]; scope?: ExportScope }
  'mail-import-review': Acting<ImportReviewAction>
  'mail-import-renew': Acting<ImportRenewAction>
  'mail-import-execute': ImportNamed
  'mail-import-check': { accountId: string; id: string }
  'mail-import-candidates': Acting<ImportCandidatesAction>
  'mail-import-resolve': Acting<ImportResolveAction>
  'mail-import-cancel': ImportNamed
  'mail-import-forget': ImportNamed
  'mail-import-release': { accountId: string; uploadId: string }
}

/** An import of the history, as the user has seen it. */
interface ImportNamed {
  accountId: string
  id: string
  revision: string
}
