import { isObject, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { objectIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { MESSAGE_FILE_PROPERTIES } from '../reading/stored-files.ts'
import { destination, type ImportPlan } from './import-plan.ts'
import type { TransferMail } from './transfer-mail.ts'

const PROPERTIES = [...MESSAGE_FILE_PROPERTIES, 'mailboxIds', 'keywords', 'receivedAt', 'hasAttachment']
/** Marks that some mail servers set themselves. */
const OWN_MARKS = ['$hasattachment', '$hasnoattachment']

/** What is known of a message that holds exactly the bytes of a plan. */
interface ImportProof {
  /** Mail servers keep only so many different keywords and drop others without a word. */
  lostKeywords: string[]
}

/**
 * Proves that a message has the bytes of a plan, and is where and as the plan wants it.
 * With `anywhere` only the bytes count, since the user may have moved and marked it meanwhile.
 */
export async function proveImport(
  mail: TransferMail,
  emailId: string,
  plan: ImportPlan,
  { anywhere = false, signal }: { anywhere?: boolean; signal?: AbortSignal } = {},
): Promise<ImportProof | undefined> {
  const read = async () => {
    signal?.throwIfAborted()
    return objectIn(await mail.call('Email/get', { ids: [emailId], properties: PROPERTIES }), emailId)
  }
  const email = await read()
  if (email?.size !== plan.size || !(anywhere || lostKeywords(email, plan))) return undefined
  const file = mail.file(email)
  const checksum = (await mail.toldChecksums([file])).get(file.blobId) ?? (await mail.checksum(file, signal))
  if (checksum !== plan.fingerprint) return undefined
  if (anywhere) return { lostKeywords: [] }
  // Nobody has moved or marked it during a long download.
  const lost = lostKeywords((await read()) ?? {}, plan)
  return lost && { lostKeywords: lost }
}

/** The keywords of the plan that a message lacks; nothing when it is not as the plan wants it. */
function lostKeywords(email: JsonObject, plan: ImportPlan): string[] | undefined {
  const mailboxIds = trueKeys(email.mailboxIds)
  if (!plan.organization) return mailboxIds.includes(plan.mailboxId) ? [] : undefined
  const { mailboxIds: wantedIds, keywords: wanted } = plan.organization
  const kept = trueKeys(email.keywords)
  const isInPlace = mailboxIds.length === wantedIds.length && wantedIds.every((id) => mailboxIds.includes(id))
  const isForeign = (keyword: string) => !wanted.includes(keyword) && !OWN_MARKS.includes(keyword)
  if (!isInPlace || kept.some(isForeign) || email.receivedAt !== plan.receivedAt) return undefined
  return wanted.filter((keyword) => !kept.includes(keyword))
}

/** Refuses a plan that one of its folders does not allow. */
export async function checkDestination(mail: TransferMail, plan: ImportPlan): Promise<void> {
  const { mailboxIds, keywords } = destination(plan)
  const answer = await mail.call('Mailbox/get', { ids: mailboxIds, properties: ['id', 'role', 'myRights'] })
  const isDraft = plan.organization?.keywords.includes('$draft') === true
  const mayHold = (id: string) => {
    const { role, myRights } = objectIn(answer, id) ?? {}
    return (
      isObject(myRights) &&
      myRights.mayReadItems === true &&
      myRights.mayAddItems === true &&
      (!keywords.includes('$seen') || myRights.maySetSeen === true) &&
      (keywords.every((keyword) => keyword === '$seen') || myRights.maySetKeywords === true) &&
      (role !== 'drafts' || isDraft)
    )
  }
  if (mailboxIds.every(mayHold)) return
  throw new Failure(
    403,
    'MAILBOX_PERMISSION',
    'A destination no longer permits the selected folders and message flags. Review the import destinations.',
  )
}
