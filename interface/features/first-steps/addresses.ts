/** Through the company picker, which makes the company the active one and opens the page in its region. */
export function companyEntry(companyId: string, target?: string) {
  const query = new URLSearchParams({
    onboardingCompanyId: companyId,
    ...(target && { onboardingTarget: target })
  });
  return `/?${query}`;
}
