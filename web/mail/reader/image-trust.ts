/*
 * Joins the permissions on this device and an optional list on the server into one synced setting,
 * and decides from its state whether an address may load images. The constructor tells the base
 * class how to read and save each side. A change goes to the device while the setting is local,
 * and otherwise saves the complete new rules to the server. Permission is granted just in the
 * modes `local` and `synced`, so images stay blocked in the others.
 */
import type { ImageTrustDocument, ImageTrustRules } from '../../../shared/mail/organizing.ts'
import type { LiveSource } from '../../api/source.ts'
import { type ServerValue, SyncedSetting, type SyncedSettingState } from '../../api/synced-setting.ts'
import {
  clearImageTrust,
  domainOfAddress,
  IMAGE_TRUST_CHANGED,
  IMAGE_TRUST_KEYS,
  imageTrustRulesOf,
  normalizeImageDomain,
  setDomainImageTrust,
  setSenderImageTrust,
  validateImageTrust,
} from './image-trust-lists.ts'

export type ImageTrustSource = NonNullable<LiveSource['imageTrust']>

const NONE: ImageTrustRules = { senders: [], domains: [] }

/** The image permissions of an account. The open message and the settings share them. */
export class ImageTrust extends SyncedSetting<ImageTrustRules> {
  readonly scope: string
  readonly source?: ImageTrustSource

  constructor(scope: string, source?: ImageTrustSource) {
    /** Once the server has stored a list, the one on this device must not be used again. */
    const validated = (response: ImageTrustDocument, isSaved = false): ServerValue<ImageTrustRules> => {
      // Validation comes first, so an invalid response throws before anything on the device is
      // cleared.
      const { rules, revision } = validateImageTrust(response)
      // A read that returns null leaves the device's list in use. If clearing fails, the error
      // keeps the server's value from being accepted while old permissions remain here.
      if ((rules || isSaved) && !clearImageTrust(scope))
        throw new Error('Local image permissions could not be cleared. Images remain blocked.')
      return { value: rules, revision }
    }
    super({
      local: () => imageTrustRulesOf(scope),
      localKeys: IMAGE_TRUST_KEYS,
      localEvent: IMAGE_TRUST_CHANGED,
      server: source && {
        writable: source.writable,
        read: async (signal) => validated(await source.read(signal)),
        save: async (revision, rules) => validated(await source.save({ revision, rules }), true),
      },
      whileUnknown: NONE,
      messages: {
        notRead: 'Image permissions could not be checked.',
        notSaved: 'Image permissions could not be saved.',
        changed: 'Reload image permissions before saving.',
      },
    })
    // `this` can't be used before `super` returns, which is why the callbacks above use the
    // constructor's parameters.
    this.scope = scope
    this.source = source
  }

  async change(kind: 'sender' | 'domain', value: string, allow: boolean): Promise<void> {
    // Unconfirmed rules may be the empty placeholder, and saving a change based on them could wipe
    // the list on the server.
    if (!this.isConfirmed) throw new Error('Check image permissions before changing them.')
    const { mode, value: rules } = this.read()
    if (mode === 'local') {
      const set = kind === 'sender' ? setSenderImageTrust : setDomainImageTrust
      if (!set(this.scope, value, allow)) throw new Error('This device could not save image permissions.')
      return
    }
    // The device's setters normalize the value themselves; on this path it has to happen here, so
    // that the comparison below finds an existing entry.
    const entry = kind === 'sender' ? value.trim().toLowerCase() : normalizeImageDomain(value)
    if (!entry) throw new Error('Enter a valid sender or domain.')
    const list = kind === 'sender' ? 'senders' : 'domains'
    const others = rules[list].filter((each) => each !== entry)
    await this.save({ ...rules, [list]: allow ? [...others, entry] : others })
  }
}

/** Whether the sender may load remote images, and because of which list. */
export function imagePermission(
  state: SyncedSettingState<ImageTrustRules>,
  address: string,
): 'sender' | 'domain' | null {
  const { mode, value: rules } = state
  if (mode !== 'local' && mode !== 'synced') return null
  if (rules.senders.includes(address.trim().toLowerCase())) return 'sender'
  const domain = domainOfAddress(address)
  return domain && rules.domains.includes(domain) ? 'domain' : null
}
