/**
 * The phone number or mail address in a form that the signed-in person recognises and a bystander doesn't.
 */
export function maskAccountName(phone: string, mail: string): string {
  if (phone) return `${phone.slice(0, 3)}****${phone.slice(7)}`;
  if (!mail) return '';
  const at = mail.indexOf('@');
  const local = at < 0 ? mail : mail.slice(0, at);
  const domain = at < 0 ? '' : mail.slice(at);
  const masked =
    local.length <= 2 ? `${local.slice(0, 1)}*` : `${local.slice(0, 2)}${'*'.repeat(local.length - 2)}`;
  return masked + domain;
}
