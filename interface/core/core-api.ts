import { validateInvoiceLine } from '#domain/invoice-line-check.ts';
import type { PermissionKey } from '#contract/permissions.ts';
import { getUser, type CompanyAccess } from '#contract/user.ts';
import { readPersistedKey, writePersistedKey } from '#platform/persisted-keys.ts';
import { fromBinary } from './binary-text.ts';
import { isOnSef, mergeBuyerLookup } from './buyer-lookup.ts';
import { companyData } from './company-data.ts';
import { companyModulesStore } from './company-modules.svelte.ts';
import { companyStore } from './company-store.svelte.ts';
import { getCurrencies, loadDefaultInvoiceCurrency, resolveInvoiceCurrency } from './currencies.ts';
import { docTypesStore } from './document-types.ts';
import { exchangeLists } from './exchange-lists.ts';
import { formatSize } from './format.ts';
import { apiClient } from './http.ts';
import { getLanguage, translateAny } from './language.svelte.ts';
import type { exportDelovodnikPdf, exportZapisnikPdf } from './registry-documents.ts';
import { getNewTokens, getTokens, isLogged, logout } from './session.svelte.ts';
import * as signatures from './signatures.ts';
import type { exportExcel } from './spreadsheet.ts';
import { applyExemptionReasons, getAllowedTaxRates, getTaxCategories } from './tax-categories.ts';
import { decodeJwtPayload, tokenStore } from './tokens.svelte.ts';
import { getMeasureUnits } from './units.ts';

/**
 * Knows who is signed in and which company is active, and is the one door to what all pages share.
 * Each subject has its own file beside this one.
 */
class CoreApi {
  isLogged = isLogged;
  getTokens = getTokens;
  getNewTokens = getNewTokens;
  logout = logout;
  jwtDecode = decodeJwtPayload;
  getLanguage = getLanguage;

  getUser = () => apiClient.call(getUser);

  /** "admin" for the operators of the service. */
  getUserTypeSync(): string {
    const payload = decodeJwtPayload(tokenStore.access);
    return (payload && payload.type) || 'user';
  }

  getCompanyID() {
    return readPersistedKey('company_id');
  }

  async setCompanyID(id: string | null, { notify = true } = {}) {
    const previous = this.getCompanyID();
    writePersistedKey('company_id', id);
    if ((previous ?? '') !== (id ?? '')) {
      for (const record of [companyData, docTypesStore, exchangeLists]) record.forget();
    }
    // A company that another window has chosen meanwhile is stored already, and still new to this one.
    if (notify) companyStore.id = id;
    if (!id) return;
    // Support staff are no users of the company.
    if (companyStore.access?.company_id === id && companyStore.access.families) return;
    await import('./report-device.ts').then(({ reportDevice }) => reportDevice(id)).catch(() => {});
  }

  getCompany() {
    return companyStore.access;
  }

  setCompany(access: CompanyAccess) {
    companyStore.setAccess(access);
  }

  getActiveCompanyType() {
    return companyStore.access?.company_type ?? '';
  }

  hasPermission(key: PermissionKey) {
    const record = companyStore.permissions;
    if (!record || record.company_id !== this.getCompanyID()) return false;
    return record.permissions.includes(key) || record.permissions.includes('*');
  }

  setPermissions(companyId: string, permissions: PermissionKey[]) {
    companyStore.setPermissions(companyId, permissions);
  }

  /** The active company's record, or null when it can't be loaded. */
  getCompanyData = (force = false) => companyData.get(force);
  fetchCompanyFresh = () => companyData.get(true);
  forgetCompanyData = () => companyData.forget();

  /** Loads the document types for `docTypesStore`, anew where `force` says so. */
  updateDocTypes = (force = false) => docTypesStore.get(force);

  /** After something was added that may change what the navigation offers. */
  async updateNavigation() {
    const companyId = this.getCompanyID();
    if (!companyId) return;
    await companyModulesStore
      .load(companyId)
      .catch((error: unknown) => console.error('Error refreshing the navigation', error));
  }

  getMeasureUnits = getMeasureUnits;
  getCurrencies = getCurrencies;
  resolveInvoiceCurrency = resolveInvoiceCurrency;
  loadDefaultInvoiceCurrency = loadDefaultInvoiceCurrency;
  getTaxCategories = getTaxCategories;
  getAllowedTaxRates = getAllowedTaxRates;
  applyExemptionReasons = applyExemptionReasons;
  validateInvoiceLine = validateInvoiceLine;
  isOnSef = isOnSef;
  mergeBuyerLookup = mergeBuyerLookup;

  getCertificates = signatures.getCertificates;
  findCertificate = signatures.findCertificate;
  getVerifiedSerialNumbers = signatures.getVerifiedSerialNumbers;
  checkAkt = signatures.checkAkt;
  checkDigitalFile = signatures.checkDigitalFile;
  isSignatureValid = signatures.isSignatureValid;
  pdfContainsSignature = signatures.pdfContainsSignature;
  listPdfCertficates = signatures.listPdfCertficates;
  listPdfDetails = signatures.listPdfDetails;
  reTimestamp = signatures.reTimestamp;
  saveFile = signatures.saveFile;
  saveFileObject = signatures.saveFileObject;

  fromBinary = fromBinary;
  sizeCalculator = formatSize;
  /** What an entry of a document's log says was done. */
  getLogAction = (action: string) => translateAny(`logActions.${action}`, { default: action });

  // Spreadsheet and PDF code is heavy, and few pages need it.
  exportExcel = async (...table: Parameters<typeof exportExcel>) =>
    (await import('./spreadsheet.ts')).exportExcel(...table);
  exportZapisnikPdf = async (...record: Parameters<typeof exportZapisnikPdf>) =>
    (await import('./registry-documents.ts')).exportZapisnikPdf(...record);
  exportDelovodnikPdf = async (...book: Parameters<typeof exportDelovodnikPdf>) =>
    (await import('./registry-documents.ts')).exportDelovodnikPdf(...book);
}

export const coreApi = new CoreApi();
export default coreApi;
