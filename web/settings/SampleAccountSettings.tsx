/*
 * Shows the name and username of the current source as a sample mailbox, followed by its storage.
 * The row for signing in appears only if the caller passes onSignIn.
 */
import { StorageSettingsBlock } from '../mail/StorageMeter.tsx'
import { Avatar } from '../ui/Avatar.tsx'
import { SettingsBlock } from '../ui/SettingsBlock.tsx'
import { SettingsRow } from '../ui/SettingsRow.tsx'
import { useSource } from '../workspace/use-workspace.ts'

/** The account section of the settings while no mailbox is signed in. */
export function SampleAccountSettings({ onSignIn }: { onSignIn?: () => void }) {
  // The avatar shows the first character in upper case. An empty name has none, and the optional
  // chaining then leaves the avatar without a letter instead of throwing an error.
  const accountName = useSource().accountName
  const username = useSource().username
  return (
    <>
      <SettingsBlock title="Signed-in mailboxes" scope="device">
        <div className="settings-mailbox">
          <Avatar name={accountName}>{accountName[0]?.toUpperCase()}</Avatar>
          <span className="settings-label">
            <strong>{accountName}</strong>
            <small>{username} · Sample mailbox</small>
          </span>
        </div>
        {onSignIn && (
          <SettingsRow label="Connect your mailbox" note="Sign in with your mail account">
            <button type="button" className="settings-btn solid" onClick={onSignIn}>
              Sign in
            </button>
          </SettingsRow>
        )}
      </SettingsBlock>
      <StorageSettingsBlock />
    </>
  )
}
