/*
 * Resolves the uids stored in a contact group to cards, either one page at a time or as a flat
 * list of mail recipients. Both paths read the group card first and then look up at most 25 uids
 * at a time across the user's accounts. An account that denies permission is reported instead of
 * failing the request. Paging relies on a hash of the sorted member uids, which the caller sends
 * back with later pages. The recipient path walks nested groups breadth first, with limits on
 * members and recipients.
 */
import { hash } from 'node:crypto'
import type { GroupMembersPage, GroupRecipients } from '../../../shared/contacts/contacts.ts'
import { formsOfUid, longUid } from '../../../shared/contacts/uid-forms.ts'
import { isWholeNumber, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { isUsableAddress } from '../../../shared/mail/mail-address.ts'
import { batches, isId } from '../../jmap/ids.ts'
import { objectsIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { contactSummary } from '../cards/contact-summary.ts'
import { ContactsJmap, type StoredCard } from '../cards/contacts-jmap.ts'

const PROPERTIES = ['id', 'uid', 'kind', 'name', 'members', 'addressBookIds', 'emails', 'phones', 'organizations']
const PAGE_SIZE = 25
const MAX_MEMBERS = 500
const MAX_RECIPIENTS = 100
const MAX_POSITION = 100_000
/** The maximum number of cards with the same uid, on average. Other programs copy contacts to other address books. */
const MAX_COPIES = 20

interface MatchingCard {
  accountId: string
  card: JsonObject
}

/** Finds the members of a group. It contains their uids, and their cards can be in any account of the user. */
export class ContactGroups {
  readonly #contacts: ContactsJmap

  constructor(contacts: ContactsJmap) {
    this.#contacts = contacts
  }

  async members(id: string, position: number, state: string | undefined): Promise<GroupMembersPage> {
    if (!isWholeNumber(position, 0, MAX_POSITION)) throw new Failure(400, 'INVALID_GROUP', 'Invalid group page.')
    const uids = memberIds(await this.#readGroup(id))
    const revision = hash('sha256', JSON.stringify([id, uids]))
    // The first page accepts any state and hands out the current one. Later pages must send it
    // back, because a position in a changed uid list could skip or repeat members.
    if (position !== 0 && state !== revision)
      throw new Failure(409, 'GROUP_CHANGED', 'Group membership changed. Refresh before loading more.')
    const pageUids = uids.slice(position, position + PAGE_SIZE)
    const { matches, unavailable } = await this.#resolve(pageUids)
    // With 60 members, position 50 yields 10 uids and a next position of 60, which isn't below the
    // total, so null ends the paging.
    const nextPosition = position + pageUids.length
    return {
      items: pageUids.map((uid) => ({
        uid,
        contacts: (matches.get(uid) ?? []).map(({ accountId, card }) => ({ accountId, ...contactSummary(card) })),
      })),
      total: uids.length,
      state: revision,
      nextPosition: nextPosition < uids.length ? nextPosition : null,
      unavailableAccounts: unavailable,
    }
  }

  /** Everyone who receives mail to the group, including the members of groups in it. */
  async recipients(id: string): Promise<GroupRecipients> {
    const root = await this.#readGroup(id)
    const rootUid = longUid(String(root.uid))
    // Holds the uids already looked up, in their long form. Starting with the root keeps an inner
    // group that contains it from expanding it again.
    const checkedUids = new Set([rootUid])
    const pending = memberIds(root).map(longUid)
    const recipients = new Map<string, { name: string; email: string }>()
    const unavailable = new Set<string>()
    const counts = { unresolved: 0, withoutEmail: 0, circular: false }
    while (pending.length > 0) {
      // The queue can hold the same uid twice, for example when two groups share a member, so
      // duplicates are dropped both within the batch and against earlier ones.
      const uids = [...new Set(pending.splice(0, PAGE_SIZE))].filter((uid) => !checkedUids.has(uid))
      for (const uid of uids) checkedUids.add(uid)
      // The root isn't counted as a member, hence the minus one. Checking before the lookup avoids
      // requests for a group that is already too large.
      if (checkedUids.size - 1 > MAX_MEMBERS)
        throw tooLarge('This group expands beyond 500 contacts. Choose a smaller group.')
      const result = await this.#resolve(uids)
      for (const account of result.unavailable) unavailable.add(account)
      for (const uid of uids) {
        const card = result.matches.get(uid)?.[0]?.card
        if (!card) counts.unresolved++
        else if (card.kind === 'group') {
          const innerUids = memberIds(card).map(longUid)
          counts.circular ||= innerUids.includes(rootUid)
          pending.push(...innerUids.filter((each) => !checkedUids.has(each)))
        } else {
          const { name, emails } = contactSummary(card)
          // The first usable address counts. Two contacts whose addresses differ only in case give
          // one recipient, under the name found first.
          const email = emails.map(({ address }) => address).find(isUsableAddress)
          if (!email) counts.withoutEmail++
          else if (!recipients.has(email.toLowerCase())) recipients.set(email.toLowerCase(), { name, email })
        }
      }
      if (recipients.size > MAX_RECIPIENTS)
        throw tooLarge('This group has more than 100 email recipients. Choose a smaller group.')
    }
    return { recipients: [...recipients.values()], ...counts, unavailableAccounts: [...unavailable] }
  }

  async #readGroup(id: string): Promise<JsonObject> {
    if (!isId(id)) throw new Failure(400, 'INVALID_GROUP', 'Choose a contact group.')
    const response = await this.#contacts.call('ContactCard/get', { ids: [id], properties: PROPERTIES })
    const group = objectsIn(response, 'Group members could not load.').find((card) => card.id === id)
    if (group?.kind !== 'group') throw new Failure(404, 'GROUP_GONE', 'This contact group is no longer available.')
    return group
  }

  /** Finds all cards with these uids. Those in the account of the group come first. */
  async #resolve(uids: string[]): Promise<{ matches: Map<string, MatchingCard[]>; unavailable: string[] }> {
    const unavailable: string[] = []
    const cardsPerAccount = await Promise.all(
      this.#accountIds().map(async (accountId) => {
        try {
          const cards = await findCards(new ContactsJmap(this.#contacts.connection, accountId), uids)
          return cards.map((card) => ({ accountId, card }))
        } catch (error) {
          // Any other error rejects the whole lookup, so a failed account isn't mistaken for
          // missing members.
          if (!(error instanceof Failure) || error.code !== 'PERMISSION_DENIED') throw error
          unavailable.push(accountId)
          return []
        }
      }),
    )
    const byUid = Map.groupBy(cardsPerAccount.flat(), ({ card }) => String(card.uid))
    // Each requested uid gets an entry, empty if no card was found. Cards stored under another
    // form of the uid are matched too.
    const matches = new Map(uids.map((uid) => [uid, formsOfUid(uid).flatMap((form) => byUid.get(form) ?? [])]))
    return { matches, unavailable }
  }

  #accountIds(): string[] {
    const { accountId, connection } = this.#contacts
    const { contactAccounts, primaryContactAccountId } = connection.session
    // The Set keeps the first occurrence, so the account of the group stays in front and no
    // account is asked twice.
    const all = [accountId, primaryContactAccountId, ...contactAccounts.map(({ id }) => id)]
    return [...new Set(all.filter((id) => id !== null))]
  }
}

/** There can be several cards with the same uid, because other programs copy contacts to other address books. */
async function findCards(contacts: ContactsJmap, uids: string[]): Promise<StoredCard[]> {
  const limit = Math.min(contacts.connection.session.batchSize, PAGE_SIZE)
  const cards: StoredCard[] = []
  for (const batch of batches(uids, limit)) {
    const filter = { operator: 'OR', conditions: batch.flatMap(formsOfUid).map((uid) => ({ uid })) }
    for (let position = 0; ; ) {
      const page = await contacts.readPage({ filter, start: { position }, limit, properties: PROPERTIES })
      cards.push(...page.cards)
      position += page.ids.length
      if (page.isLast) break
      // For 25 uids the limit is 500 results. If more than 500 were read and further pages remain,
      // the lookup fails rather than return a partial list.
      if (position > batch.length * MAX_COPIES)
        throw new Failure(502, 'GROUP_LOOKUP_FAILED', 'Group members could not be resolved completely.')
    }
  }
  return cards
}

/**
 * Sorted so that the same members give the same revision and the same page boundaries, whatever
 * order the server returns them in.
 */
function memberIds({ members }: JsonObject): string[] {
  return trueKeys(members).sort()
}

function tooLarge(message: string): Failure {
  return new Failure(413, 'GROUP_TOO_LARGE', message)
}
