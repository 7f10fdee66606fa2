import type { KanbanCard } from '#contract/admin-boards.ts';

export const isLinked = (card: KanbanCard) => Boolean(card.linked_company_id || card.linked_user_id);

/** What stands below a card's title: by what one reaches the lead, or knows the account. */
export function subtitleOf(card: KanbanCard) {
  const { lead_company_name: company, lead_email: email, lead_phone: phone } = card;
  if (card.subject_type === 'company') {
    // The title has the company's name already.
    if (card.linked_company_id) return card.linked_company_pib && `PIB ${card.linked_company_pib}`;
    return company || email || phone;
  }
  if (card.linked_user_id) return card.linked_user_name;
  return email || phone || company;
}
