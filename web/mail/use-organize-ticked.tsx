import { type ReactNode, useState } from 'react'
import type { Organize, OrganizeMode } from './actions.ts'
import { MoveLabelDialog } from './dialogs.ts'
import { useMail } from './use-mail.ts'

/** The dialog that moves or labels the ticked messages, and what opens it. */
export function useOrganizeTicked(): [dialog: ReactNode, organize: Organize] {
  const [mode, organize] = useState<OrganizeMode | null>(null)
  // While they are moved they leave the list; the dialog stays until that is confirmed.
  const left = useMail((mail) => mail.checkedRows.length === 0 && !mail.actionBusy)
  if (mode && left) organize(null)
  return [mode && <MoveLabelDialog bulk mode={mode} onClose={() => organize(null)} />, organize]
}
