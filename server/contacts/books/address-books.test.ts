/*
 * Runs the address-book actions and sharing against a mail server started for these tests, and
 * injects faults to lose a response or to add contacts at a chosen moment. The tests share one
 * server and mostly one connection, and books from one test remain for the next. So each test uses
 * names of its own and checks only whether certain names are in the list. Some results are read
 * directly from the server's store.
 */
import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import { startMailServer } from '../../../mailserver/server.ts'
import type { ContactCard } from '../../../mailserver/store/contacts.ts'
import type { ShareDetail } from '../../../shared/accounts/sharing.ts'
import { connectionFor } from '../../jmap/testing.ts'
import { person } from '../testing.ts'
import { AddressBookActions } from './address-book-actions.ts'
import { addressBookSharing } from './address-book-sharing.ts'

/**
 * `map` returns an array of unknown length, so the cast states that there are three logins.
 */
const [anna, ben, cleo] = ['anna', 'ben', 'cleo'].map((name) => ({
  login: `${name}@tavro.test`,
  password: 'tavro',
  displayName: name,
})) as [Login, Login, Login]
type Login = Record<'login' | 'password' | 'displayName', string>

const mail = await startMailServer({ accounts: [anna, ben, cleo], rateLimits: false })
const { contacts, id: accountId } = mail.account(anna.login)
const connectAs = async (user: Login) => await connectionFor(mail, user)
const connection = await connectAs(anna)
const books = new AddressBookActions(connection, accountId)
// A fault left over from one test would otherwise disturb the requests of the next.
beforeEach(() => mail.faults.clear())
afterAll(() => mail.close())

const names = async () => (await books.manager()).items.map(({ name }) => name)

/** The current version of an address book, as a change refers to it. */
async function readReference(name: string) {
  const { state, items } = await books.manager()
  const { id, name: expectedName } = items.find((book) => book.name === name)!
  return { state, id, expectedName }
}
async function create(name: string) {
  // Read right before the creation, which is refused if the state is outdated.
  const { state } = await books.manager()
  return (await books.manage({ kind: 'create', state, name })).id
}

describe('an address book', () => {
  test('is created, renamed, made the default and deleted, and repeated requests succeed', async () => {
    const id = await create(' Club ')
    expect(contacts.viewOf(contacts.books.get(id)!, mail.account(anna.login))).toMatchObject({
      name: 'Club',
      isSubscribed: true,
    })
    const rename = { kind: 'rename', ...(await readReference('Club')), name: 'Pond club' }
    // The server applies the rename but its response is lost. So the first attempt is uncertain,
    // and the same request, which still expects "Club", then finds the new name in place.
    mail.faults.add({ at: 'AddressBook/set', effect: 'apply-then-drop' })
    await expect(books.manage(rename)).rejects.toMatchObject({ status: 409, code: 'BOOK_UNCERTAIN' })
    expect(await books.manage(rename)).toEqual({ id, unchanged: true })

    await books.manage({ kind: 'default', ...(await readReference('Pond club')) })
    const remove = async () => books.manage({ kind: 'delete', ...(await readReference('Pond club')) })
    await expect(remove()).rejects.toMatchObject({ code: 'BOOK_DEFAULT' })
    // Takes the default away from the book directly in the store. Otherwise the next deletion
    // would fail with `BOOK_DEFAULT` before its contents are looked at.
    contacts.defaultBookId = 'a'
    const card = contacts.addCard([id], person('Ann'))
    await expect(remove()).rejects.toMatchObject({ code: 'BOOK_NOT_EMPTY' })
    contacts.cards.remove(card.id)
    // Built once and sent twice. `remove` can't repeat a deletion, since it looks up the book by
    // name each time.
    const removal = { kind: 'delete', ...(await readReference('Pond club')) }
    expect(await books.manage(removal)).toEqual({ id })
    expect(await books.manage(removal)).toEqual({ id, unchanged: true })
    expect(await names()).not.toContain('Pond club')
  })

  test('loses no contact that is added while it is being deleted', async () => {
    const [id, other] = [await create('Leaving'), await create('Staying')]
    const defaultId = (await books.manager()).items[0]!.id
    const lateCards: ContactCard[] = []
    // Adds the contacts after the deletion has found the book empty. The check of the length makes
    // this happen once, though the method may be called again.
    mail.faults.meanwhile = (method) => {
      if (method === 'ContactCard/changes' && lateCards.length === 0)
        lateCards.push(contacts.addCard([id], person('Late')), contacts.addCard([id, other], person('Later')))
    }
    expect(await books.manage({ kind: 'delete', ...(await readReference('Leaving')) })).toEqual({ id })
    // "Late" was only in the deleted book and moves to the default one. "Later" was in both and
    // keeps "Staying".
    expect(lateCards.map((card) => [...contacts.cards.get(card.id)!.addressBookIds])).toEqual([[defaultId], [other]])
  })

  test('is renamed although another one has been created since', async () => {
    await create('Garden')
    // Read before "Meadow" is created, so the state in the request is outdated when it is sent.
    const rename = { kind: 'rename', ...(await readReference('Garden')), name: 'Orchard' }
    await create('Meadow')
    expect(await books.manage(rename)).toEqual({ id: rename.id })
    expect(await names()).toEqual(expect.arrayContaining(['Orchard', 'Meadow']))
  })

  test('is not changed by invalid or outdated requests', async () => {
    await create('Family')
    await create('family')
    // Read after both creations, so that the state is current. With an older one, creating
    // "Family" would fail with `BOOK_CHANGED` before its name is compared.
    const { state, ...view } = await readReference('family')
    for (const [action, code] of [
      [{ kind: 'create', state, name: 'Family' }, 'BOOK_EXISTS'],
      [{ kind: 'create', state, name: 'é'.repeat(128) }, 'INVALID_BOOK'],
      [{ kind: 'create', state, name: ' ' }, 'INVALID_BOOK'],
      [{ kind: 'create', state: 'n', name: 'New' }, 'BOOK_CHANGED'],
      [{ kind: 'rename', state, ...view, name: 'Family' }, 'BOOK_EXISTS'],
      [{ kind: 'rename', state, ...view, expectedName: 'Old', name: 'New' }, 'BOOK_CHANGED'],
      [{ kind: 'rename', state, ...view, id: 'gone', name: 'New' }, 'BOOK_CHANGED'],
    ] as const)
      await expect(books.manage(action), code).rejects.toMatchObject({ code })
    expect(await names()).toEqual(expect.arrayContaining(['Family', 'family']))
  })
})

describe('sharing an address book', () => {
  // Sets each right explicitly: granting only `mayRead` makes the other three false.
  const grant = (detail: ShareDetail, user: Login, ...granted: string[]) => ({
    id: detail.id,
    revision: detail.revision,
    principalId: mail.account(user.login).id,
    rights: Object.fromEntries(detail.rights.map((right) => [right, granted.includes(right)])),
  })

  test('grants access to a user found by address, and revokes it', async () => {
    const id = await create('Recipes')
    const sharing = addressBookSharing(connection, accountId)
    const { items } = await sharing.search(id, ben.login)
    expect(items).toMatchObject([{ id: mail.account(ben.login).id }])
    const detail = await sharing.detail(id)
    expect(detail).toMatchObject({ rights: ['mayRead', 'mayWrite', 'mayShare', 'mayDelete'], entries: [] })
    const action = grant(detail, ben, 'mayRead', 'mayWrite', 'mayShare')
    expect(await sharing.save(action)).toEqual({ id })
    // The action still has the revision from before the first save, yet succeeds because the
    // access is already as requested.
    expect(await sharing.save(action)).toEqual({ id, unchanged: true })

    const asBen = addressBookSharing(await connectAs(ben), accountId)
    // Serves both attempts below, since the refused one changes nothing. Ben may share the book
    // but doesn't hold `mayDelete`, so he can't pass that on.
    const bensDetail = await asBen.detail(id)
    await expect(asBen.save(grant(bensDetail, cleo, 'mayRead', 'mayDelete'))).rejects.toMatchObject({
      code: 'BOOK_SHARING_PERMISSION',
      message: 'You cannot grant a permission you do not hold.',
    })
    expect(await asBen.save(grant(bensDetail, cleo, 'mayRead'))).toEqual({ id })

    const after = await sharing.detail(id)
    expect(after.entries).toHaveLength(2)
    // Their accounts were deleted.
    for (const account of ['gone1', 'gone2'])
      contacts.books
        .get(id)!
        .shareWith.set(account, { mayRead: true, mayWrite: false, mayShare: false, mayDelete: false })
    // The revision is read anew for each entry, because the previous removal changed the list. The
    // entries are those of Ben and Cleo; the two deleted accounts are never revoked by name, but
    // must be gone at the end as well.
    for (const { id: principalId } of after.entries)
      await sharing.save({ id, principalId, revision: (await sharing.detail(id)).revision, rights: null })
    expect(contacts.books.get(id)!.shareWith.size).toBe(0)
  })
})
