/**
 * Holds the sign-in instructions that AppPasswordGuide displays, as plain data keyed by provider
 * id. The component looks up the id and uses DEFAULT_GUIDE if there is no entry, so a provider
 * without its own instructions still gets useful ones. A key has to match the server's id exactly,
 * because a misspelled one would silently lead to the general guide. The texts are rendered as
 * they are, so markup in them would appear literally.
 */
interface AppPasswordInstructions {
  /**
   * Shown in bold above the steps. It states the main requirement, such as an app password or IMAP
   * access, before the user reads the details.
   */
  title: string
  /**
   * Shown as a numbered list, so the order is the order in which the user acts: prerequisites
   * first, then creating the password, then pasting it. An address written in a step wouldn't be
   * clickable and belongs in `link`.
   */
  steps: string[]
  /**
   * Shown below the steps and opened in a new tab, so that the sign-in form stays open while the
   * user creates the password. Without it, no link is rendered, as for Outlook.
   */
  link?: { text: string; url: string }
  /**
   * Shown last, for something the steps can't solve. It is only text and doesn't stop the user
   * from submitting the form. Outlook uses it to say that signing in will be rejected.
   */
  warning?: string
}

/**
 * A complete sentence, so that an entry can add its own after a space. Yahoo's last step becomes
 * "Paste that password below. Use your full Yahoo address as the email." The words "that password"
 * refer to the one created in an earlier step, so this has to come after it, and "below" relies on
 * the guide being placed above the password field.
 */
const PASTE_STEP = 'Paste that password below.'

/** Instructions for creating an app password, by the provider id that the server returns. */
export const APP_PASSWORD_GUIDES: Record<string, AppPasswordInstructions> = {
  gmail: {
    title: 'Gmail needs an app password, not your Google password',
    steps: [
      'Turn on 2-Step Verification for your Google Account, if it is not on already. Google only offers app passwords when it is on.',
      'Open the App passwords page in your Google Account.',
      'Type a name such as Tavro and choose Create.',
      'Copy the 16-letter password Google shows and paste it below. Use your full Gmail address as the email.',
    ],
    link: { text: 'Open Google App passwords', url: 'https://myaccount.google.com/apppasswords' },
  },
  icloud: {
    title: 'iCloud Mail needs an app-specific password',
    steps: [
      'Sign in to your Apple Account page. Two-factor authentication must be on.',
      'Open Sign-In and Security, then App-Specific Passwords.',
      'Create one named Tavro and paste it below. Use your iCloud Mail address as the email.',
    ],
    link: { text: 'Open Apple Account', url: 'https://account.apple.com/' },
  },
  yahoo: {
    title: 'Yahoo Mail needs an app password',
    steps: [
      'Open the Account Security page of your Yahoo account, in a browser you normally use for Yahoo.',
      'Under External connections, choose Create app password.',
      'Type a name such as Tavro and choose Generate password.',
      `${PASTE_STEP} Use your full Yahoo address as the email.`,
    ],
    link: { text: 'Open Yahoo Account security', url: 'https://login.yahoo.com/account/security' },
  },
  fastmail: {
    title: 'Fastmail needs an app password',
    steps: [
      'In Fastmail, open Settings, then Privacy & Security.',
      'Under Connected apps & API tokens, choose Manage app passwords and access, then New app password.',
      'Name it Tavro, keep access to Mail, and choose Generate password.',
      `${PASTE_STEP} Use your Fastmail address as the email. Fastmail Basic plans do not include this.`,
    ],
    link: { text: 'Fastmail help: App passwords', url: 'https://www.fastmail.help/hc/en-us/articles/360058752854' },
  },
  zoho: {
    title: 'Zoho Mail: turn on IMAP, then use an app password',
    steps: [
      'In Zoho Mail, open Settings, then Mail Accounts, choose your address and tick IMAP Access. New free accounts do not have IMAP.',
      'If two-factor authentication is on, open your Zoho account page, then Security, then App Passwords, and choose Generate New Password.',
      `${PASTE_STEP} Without two-factor authentication, your normal Zoho password works.`,
      'Use your full Zoho address as the email. Accounts outside the United States use other server names: choose Other mail provider for those.',
    ],
    link: { text: 'Zoho help: IMAP access', url: 'https://www.zoho.com/mail/help/imap-access.html' },
  },
  gmx: {
    title: 'GMX: turn on IMAP first',
    steps: [
      'In GMX, open Email, then Settings, then POP3 & IMAP, tick Enable access to this account via POP3 and IMAP, and save.',
      'If you use two-factor authentication, open Security Options from your profile and create an application-specific password.',
      'Paste that password below, or your normal GMX password if you do not use two-factor authentication.',
      'Use your full GMX address as the email.',
    ],
    link: {
      text: 'GMX help: application-specific passwords',
      url: 'https://support.gmx.com/security/2fa/application-specific-passwords.html',
    },
  },
  mailcom: {
    title: 'mail.com: IMAP needs the paid Premium plan and has to be turned on',
    steps: [
      'mail.com offers IMAP and SMTP to Premium accounts only.',
      'Open Email, then Settings, then POP3 & IMAP, tick the box to enable access, and save.',
      'If you use two-factor authentication, open Security options from your profile and create an application-specific password.',
      `${PASTE_STEP} Use your full mail.com address as the email.`,
    ],
    link: {
      text: 'mail.com help: application-specific passwords',
      url: 'https://support.mail.com/security/2fa/application-specific-passwords.html',
    },
  },
  mailboxorg: {
    title: 'mailbox.org: use an email app password',
    steps: [
      'In mailbox.org, open All settings, then Security, then Email app-passwords.',
      'Enter a name such as Tavro, allow IMAP and SMTP, and choose Generate password.',
      `${PASTE_STEP} Use your main mailbox.org address as the email.`,
    ],
    link: { text: 'mailbox.org help: email passwords', url: 'https://kb.mailbox.org/en/private/' },
  },
  posteo: {
    title: 'Posteo: use an app password',
    steps: [
      'In Posteo, open Settings, then My account, then Password and security.',
      'Under App passwords, create one, give it a description and confirm with your Posteo password.',
      'Copy it straight away (Posteo shows it once) and paste it below. Use your full Posteo address as the email.',
    ],
    link: { text: 'Posteo help: app passwords', url: 'https://posteo.de/en/help' },
  },
  runbox: {
    title: 'Runbox: an app password may be required',
    steps: [
      'If two-factor authentication or App Passwords are turned on in your Runbox account security settings, your normal password is refused here. Create an app password there and paste it below.',
      'Otherwise use your normal Runbox password.',
      'Use your primary Runbox address as the email. Aliases cannot sign in.',
    ],
    link: { text: 'Runbox help: app passwords', url: 'https://help.runbox.com/account-security/' },
  },
  outlook: {
    title: 'Outlook and Microsoft 365 are not supported yet',
    steps: [
      'Microsoft no longer lets mail apps sign in with a password or an app password. Tavro needs Sign in with Microsoft for these accounts, which is not available yet.',
    ],
    warning: 'Signing in below will be rejected by Microsoft.',
  },
}

/**
 * Used when the provider id is missing or has no entry above. It can appear for any provider, so
 * it names none, describes app passwords and IMAP access as things that may apply, and has no
 * link. It is kept outside the record because a key there would count as a provider id.
 */
export const DEFAULT_GUIDE: AppPasswordInstructions = {
  title: 'Use an app password if your provider offers one',
  steps: [
    'Many providers refuse your normal password from a mail app. Look for App passwords in your account security settings.',
    'Some providers also need IMAP turned on in their settings first.',
    'Use your full email address as the email.',
  ],
}
