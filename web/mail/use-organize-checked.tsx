import { type ReactNode, useState } from 'react'
import type { Organize, OrganizeMode } from './actions.ts'
import { MoveLabelDialog } from './dialogs.ts'
import { useMail } from './use-mail.ts'

/** The dialog that moves or labels the checked messages, and a function that opens it. */
export function useOrganizeChecked(): [dialog: ReactNode, organize: Organize] {
  const [mode, setMode] = useState<OrganizeMode | null>(null)
  // The rows disappear as soon as the messages are being moved. The dialog stays until that is confirmed.
  const isDone = useMail((mail) => mail.checkedRows.length === 0 && !mail.actionBusy)
  if (mode && isDone) setMode(null)
  return [mode && <MoveLabelDialog bulk mode={mode} onClose={() => setMode(null)} />, setMode]
}
