import { isObject, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { objectIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { MESSAGE_FILE_PROPERTIES } from '../reading/stored-files.ts'
import { destination, type ImportPlan } from './import-plan.ts'
import type { TransferMail } from './transfer-mail.ts'

const PROPERTIES = [...MESSAGE_FILE_PROPERTIES, 'mailboxIds', 'keywords', 'receivedAt', 'hasAttachment']
/** Keywords that some mail servers set themselves. */
const SERVER_KEYWORDS = ['$hasattachment', '$hasnoattachment']

/** The result for a message that matches a plan. */
interface VerifiedImport {
  /** Keywords that are missing. Mail servers have a maximum number of different ones and silently ignore others. */
  lostKeywords: string[]
}

interface Options {
  /** Whether only the content matters, since the user may have moved or changed the message. */
  anywhere?: boolean
  /** Whether the mail server has just created the message. The user may have opened or moved it already. */
  isCreated?: boolean
  signal?: AbortSignal
}

/** Checks that a message has the content, folders and keywords of a plan. Returns undefined if it doesn't. */
export async function verifyImport(
  mail: TransferMail,
  emailId: string,
  plan: ImportPlan,
  { anywhere = false, isCreated = false, signal }: Options = {},
): Promise<VerifiedImport | undefined> {
  const read = async () => {
    signal?.throwIfAborted()
    return objectIn(await mail.call('Email/get', { ids: [emailId], properties: PROPERTIES }), emailId)
  }
  const email = await read()
  if (email?.size !== plan.size || !(anywhere || findLostKeywords(email, plan, isCreated))) return undefined
  const file = mail.file(email)
  const checksum = (await mail.serverChecksums([file])).get(file.blobId) ?? (await mail.checksum(file, signal))
  if (checksum !== plan.fingerprint) return undefined
  if (anywhere) return { lostKeywords: [] }
  // The folders and keywords may have changed during a long download.
  const lost = findLostKeywords((await read()) ?? {}, plan, isCreated)
  return lost && { lostKeywords: lost }
}

/** Returns the keywords of the plan that a message lacks, or undefined if anything else differs from the plan. */
function findLostKeywords(email: JsonObject, plan: ImportPlan, isCreated: boolean): string[] | undefined {
  const mailboxIds = trueKeys(email.mailboxIds)
  if (!plan.organization) return isCreated || mailboxIds.includes(plan.mailboxId) ? [] : undefined
  const { mailboxIds: expectedIds, keywords: expectedKeywords } = plan.organization
  const currentKeywords = trueKeys(email.keywords)
  const hasExpectedFolders =
    mailboxIds.length === expectedIds.length && expectedIds.every((id) => mailboxIds.includes(id))
  const isUnexpected = (keyword: string) => !expectedKeywords.includes(keyword) && !SERVER_KEYWORDS.includes(keyword)
  const isUnchanged = hasExpectedFolders && !currentKeywords.some(isUnexpected)
  if (!(isCreated || isUnchanged) || email.receivedAt !== plan.receivedAt) return undefined
  return expectedKeywords.filter((keyword) => !currentKeywords.includes(keyword))
}

/**
 * Whether a message is in the trash, and not because the plan restores it there. People delete an import to repeat it
 * in another folder. If these messages were skipped, they would be lost when the trash is emptied.
 */
export async function isDeletedCopy(mail: TransferMail, emailId: string, plan: ImportPlan): Promise<boolean> {
  const email = objectIn(await mail.call('Email/get', { ids: [emailId], properties: ['id', 'mailboxIds'] }), emailId)
  const ids = trueKeys(email?.mailboxIds)
  if (destination(plan).mailboxIds.some((id) => ids.includes(id))) return false
  const folders = await mail.call('Mailbox/get', { ids, properties: ['id', 'role'] })
  return !email || ids.some((id) => objectIn(folders, id)?.role === 'trash')
}

/** Throws if one of the folders doesn't allow the import. */
export async function checkDestination(mail: TransferMail, plan: ImportPlan): Promise<void> {
  const { mailboxIds, keywords } = destination(plan)
  const response = await mail.call('Mailbox/get', { ids: mailboxIds, properties: ['id', 'role', 'myRights'] })
  const isDraft = plan.organization?.keywords.includes('$draft') === true
  const allowsImport = (id: string) => {
    const { role, myRights } = objectIn(response, id) ?? {}
    return (
      isObject(myRights) &&
      myRights.mayReadItems === true &&
      myRights.mayAddItems === true &&
      (!keywords.includes('$seen') || myRights.maySetSeen === true) &&
      (keywords.every((keyword) => keyword === '$seen') || myRights.maySetKeywords === true) &&
      (role !== 'drafts' || isDraft)
    )
  }
  if (mailboxIds.every(allowsImport)) return
  throw new Failure(
    403,
    'MAILBOX_PERMISSION',
    'A destination no longer permits the selected folders and message flags. Review the import destinations.',
  )
}
