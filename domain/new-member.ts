import { findPasswordFault, isEmail, isUsername } from './accounts.ts';

/** Whom an administrator wants to add to his company, as the form has it. */
export type NewMember = {
  username: string;
  email: string;
  /** Missing where the person chooses one by the mailed link. */
  password?: string;
  /** Typed a second time; the service doesn't see it. */
  password2?: string;
  existingUser: boolean;
  roleId: string;
};

export type NewMemberFaults = Partial<
  Record<'username' | 'email' | 'password' | 'password2' | 'role', string>
>;

/** What is wrong with each field, by the codes that page and service share. */
export function findNewMemberFaults(member: NewMember): NewMemberFaults {
  const { username, email, password, password2, existingUser, roleId } = member;
  const faults: NewMemberFaults = {};
  const name = username.trim();
  // Accounts may be older than the rule for new names.
  if (!name) faults.username = 'USERNAME_REQUIRED';
  else if (!existingUser && !isUsername(name)) faults.username = 'USERNAME_INVALID';

  if (!existingUser) {
    if (!email.trim()) faults.email = 'EMAIL_REQUIRED';
    else if (!isEmail(email.trim())) faults.email = 'EMAIL_INVALID';
    if (password !== undefined) {
      const fault = findPasswordFault(password);
      if (fault) faults.password = fault === 'tooShort' ? 'PASSWORD_TOO_SHORT' : 'PASSWORD_TOO_LONG';
      if (password2 !== undefined && password2 !== password) faults.password2 = 'PASSWORD_MISMATCH';
    }
  }
  if (!roleId) faults.role = 'ROLE_REQUIRED';
  return faults;
}
