import { CLASS } from '../ui/class-names.ts'
import { MessageList } from './list/MessageList.tsx'
import { MessageReader } from './reader/MessageReader.tsx'
import { TagEditorHost } from './tags/TagDialog.tsx'
import { useMail } from './useMail.ts'

/** The list of messages and the open one. */
export function MailWorkspace() {
  const hidden = useMail((mail) => mail.section !== 'mail')
  return (
    <div className={CLASS.mailWorkspace} hidden={hidden}>
      <MessageList />
      <MessageReader />
      <TagEditorHost />
    </div>
  )
}
