import type { Account } from './account.ts'
import type { Rights, Shares } from './sharing.ts'
import type { Store } from './store.ts'

/** Notifies a user that somebody shared something with them, or changed or removed that. */
export interface ShareNotification {
  id: string
  created: number
  changedBy: { principalId: string; name: string; email: string }
  objectType: string
  objectAccountId: string
  objectId: string
  oldRights: Rights<string>
  newRights: Rights<string>
}

/** Stalwart returns its administrator instead of the user who shared a mailbox. */
const ADMINISTRATOR = { principalId: 'a', name: 'Recovery admin account', email: 'admin' }

/** Notifies everybody whose rights to an object have changed. `user` is the one who changed them. */
export function notifySharees<Right extends string>(
  store: Store,
  user: Account,
  object: { type: string; id: string; accountId: string },
  before: Shares<Right>,
  after: Shares<Right>,
): void {
  for (const id of new Set([...before.keys(), ...after.keys()])) {
    const oldRights = before.get(id) ?? noRights(after.get(id)!)
    const newRights = after.get(id) ?? noRights(oldRights)
    const sharee = store.account(id)
    if (!sharee || Object.entries(newRights).every(([right, may]) => oldRights[right as Right] === may)) continue
    sharee.shareNotifications.add({
      id: sharee.shareNotifications.newId(),
      created: store.clock.now(),
      changedBy:
        object.type === 'Mailbox' ? ADMINISTRATOR : { principalId: user.id, name: user.displayName, email: user.login },
      objectType: object.type,
      objectAccountId: object.accountId,
      objectId: object.id,
      oldRights,
      newRights,
    })
  }
}

function noRights<Right extends string>(rights: Rights<Right>): Rights<Right> {
  return Object.fromEntries(Object.keys(rights).map((right) => [right, false])) as Rights<Right>
}
