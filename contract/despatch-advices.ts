import Type, { type Static } from 'typebox';
import { company, endpoint } from './endpoint.ts';
import { Id, nullable } from './shapes.ts';

const Text = Type.Optional(Type.String());
const Party = Type.Optional(Type.Object({ pib: Text, naziv_firme: Text, name: Text }));

/** A dispatch advice, or the receipt advice that answers it. Every field but the id may be missing. */
export const DespatchAdvice = Type.Object({
  id: Id,
  /** Its number. */
  external_id: Text,
  doc_kind: Type.Optional(Type.Enum(['DESPATCH', 'RECEIPT'])),
  direction: Type.Optional(Type.Enum(['OUT', 'IN'])),
  status: Text,
  issue_date: Text,
  receiver_pib: Text,
  buyer_pib: Text,
  receiver_name: Text,
  sender_pib: Text,
  sender_name: Text,
  primalac: Party,
  receiver: Party,
  posiljalac: Party,
  sender: Party
});
export type DespatchAdvice = Static<typeof DespatchAdvice>;

const DespatchAdvices = Type.Object({ data: Type.Array(DespatchAdvice) });

/** Each list answers the direction that the header `dir` names. */
export const listDespatchAdvices = endpoint('GET', '/document/despatch-advice/otpremnice', {
  access: company(),
  answer: DespatchAdvices
});
export const listReceiptAdvices = endpoint('GET', '/document/despatch-advice/prijemnice', {
  access: company(),
  answer: DespatchAdvices
});

export const getDespatchAdvice = endpoint('GET', '/document/despatch-advice/otpremnica/:adviceId', {
  access: company(),
  answer: Type.Object({ data: nullable(DespatchAdvice) })
});
