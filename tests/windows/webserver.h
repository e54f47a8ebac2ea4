// A web server on this machine: it takes what is sent to it, and answers, refuses or says nothing.
#pragma once

#include <gtest/gtest.h>

#include <QTcpServer>
#include <QTcpSocket>
#include <string>

// Collects a request in got until it is complete and then behaves as answer says. It runs in the
// event loop of the test, so the test has to let events run while it waits.
class WebServer : public QTcpServer {
 public:
  enum Answer { Takes, Refuses, BreaksOff, Hangs } answer = Takes;
  QByteArray got, reply = "OK";

  WebServer() {
    // No port is given, so the system picks a free one, which address() reads.
    EXPECT_TRUE(listen(QHostAddress::LocalHost));
    connect(this, &QTcpServer::newConnection, this, [this] {
      QTcpSocket* client = nextPendingConnection();
      got.clear();
      connect(client, &QTcpSocket::readyRead, client, [this, client] {
        got += client->readAll();
        const qsizetype head = got.indexOf("\r\n\r\n");
        // The 15 is the length of "content-length:". Without that header the text from position 14
        // is taken, "HTTP/1.1" for a GET of address(), which counts as 0.
        const QByteArray length = got.mid(got.toLower().indexOf("content-length:") + 15).split('\r')[0];
        if (head < 0 || got.size() < head + 4 + length.trimmed().toLongLong()) return;
        // Leaves the connection open, whereas BreaksOff closes it without a word.
        if (answer == Hangs) return;
        if (answer != BreaksOff)
          client->write(answer == Takes ? "HTTP/1.1 200 OK\r\nContent-Length: " + QByteArray::number(reply.size()) +
                                              "\r\n\r\n" + reply
                                        : QByteArray("HTTP/1.1 500 No\r\nContent-Length: 0\r\n\r\n"));
        client->disconnectFromHost();
      });
    });
  }
  std::string address() const { return "http://127.0.0.1:" + std::to_string(serverPort()) + "/form?x=1"; }
};
