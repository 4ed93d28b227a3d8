import type { JsonObject } from '../../shared/lib/json.ts'
import type { Mailbox } from '../../shared/mail/mail.ts'
import { assignRoles, type Role } from '../bridge/folders/folder-roles.ts'
import { REQUIRED_FOLDERS } from '../bridge/writing/create-missing-folders.ts'
import { MAIL } from '../jmap/capabilities.ts'
import type { JmapConnection } from '../jmap/connection.ts'
import { callMethod } from '../jmap/method-call.ts'
import { objectsIn } from '../jmap/responses.ts'

/**
 * Assigns the missing roles of a user's folders, and creates missing folders. A mailbox at Cyrus starts with only an
 * Inbox, and many mail programs create the others without a role. Nobody could write or delete messages there.
 */
export async function completeFolders(connection: JmapConnection): Promise<void> {
  const call = { accountId: connection.session.primaryAccountId, using: [MAIL], callId: 'folders' }
  const args = { ids: null, properties: ['id', 'name', 'role', 'parentId'] }
  const listing = await callMethod(connection, { ...call, method: 'Mailbox/get', args })
  if (listing.kind !== 'response') return
  const folders = objectsIn<Mailbox>(listing.args, 'Invalid mailbox data.')
  const pathOf = ({ name, parentId }: Mailbox) => (parentId ? `${parentId}/${name}` : name)
  const roles = assignRoles(
    folders.map((folder) => ({
      path: pathOf(folder),
      delimiter: '/',
      flags: new Set<string>(),
      specialUse: folder.role ? `\\${folder.role}` : undefined,
    })),
  )
  const update: Record<string, { role: Role }> = {}
  for (const folder of folders) {
    const role = roles.get(pathOf(folder))
    if (role && !folder.role) update[folder.id] = { role }
  }
  const create: JsonObject = {}
  const assigned = new Set(roles.values())
  for (const [role, name] of REQUIRED_FOLDERS)
    if (!assigned.has(role)) create[role] = { name, role, parentId: null, isSubscribed: true }
  if (Object.keys({ ...update, ...create }).length > 0)
    await callMethod(connection, { ...call, method: 'Mailbox/set', args: { update, create } })
}
